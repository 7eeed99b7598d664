#pragma once

#include <map>

#include "tervak/components/dump.h"

namespace tervak {

// Dumps of Oracle tables through a universal connection.
class TOraDump : public TDADump {
 public:
  using TDADump::TDADump;

 protected:
  Own<TDAScript> CreateScript() override;
  bool CanWrite(const TFieldDesc& column) const override;  // not objects, files and ANYDATA
  String GetHeader() override;
  std::vector<TForeignKey> ReadDictionary(std::vector<TDumpTable>& tables) override;
  String PutBackOf(StringView sql, TPutBack putBack) const override;
  // Times WITH LOCAL TIME ZONE are written in UTC, where none comes twice a year.
  void WithSession(const std::function<void()>& body) override;
  void WithFormats(const std::function<void()>& body) override;
  void PrepareQuery(TCustomDADataSet& data) override;
  // Line breaks become CHR calls, which no editor or script reader changes.
  void AppendText(String& line, StringView text, const TCRFieldDesc& column) const override;
  void AppendTime(String& line, StringView text) const override;  // a year may be before the first
  void AppendReal(String& line, double value, const TCRFieldDesc& column) const override;
  StringView EmptyLob(bool isText) const override { return isText ? u"EMPTY_CLOB()" : u"EMPTY_BLOB()"; }
  bool IsTooLong(StringView text, const TCRFieldDesc& column) const override;
  bool IsTooLong(const Bytes& bytes) const override { return bytes.size() > 2000; }
  String OfVariable(const String& name, const TCRFieldDesc& column) const override;
  String WithVariables(const String& insert, const std::vector<TLongValue>& values,
                       bool piecesFollow) const override;
  StringView BeginOfPieces(const TDumpTable& table, TCustomDADataSet& data, TField& field) override;
  void AddPieces(const TDumpTable& table, TCustomDADataSet& data,
                 const std::vector<TField*>& fields) override;
  void RowIsWritten(TCustomDADataSet& data) override;

 private:
  void AppendToVariable(String& block, const String& name, StringView text, const TCRFieldDesc& column) const;
  bool TakesPieces(const TDumpTable& table, const TCRFieldDesc& column);

  // Of the columns with a value that is long enough, by table and column; for one backup.
  std::map<std::pair<String, String>, bool> FTakesPieces;
};

}  // namespace tervak
