#pragma once

#include "components/script.h"

namespace tervak {

// Writes tables, or the result of a query, as SQL that puts the rows back.
//
// A dump begins with the provider's header. Then comes for each table an empty line, a DELETE, and an INSERT
// for every row. Binary values are written as hexadecimal text.
class TDADump : public TComponent {
 public:
  explicit TDADump(TComponent* owner = nullptr) : TComponent(owner) {}

  TCustomDAConnection* Connection() const { return FConnection; }
  void SetConnection(TCustomDAConnection* connection);
  TStrings TableNames;  // none: all tables of the current schema
  TStrings SQL;         // the dump, unless it goes to a stream

  bool GenerateHeader = true;
  bool AddDrop = true;          // the DELETE
  bool QuoteNames = false;      // all of them; otherwise those that need it
  bool CompleteInsert = false;  // with column names; a query's rows always have them
  bool Debug = false;           // restoring reports to the monitor

  void Backup() { BackupQuery({}); }
  // "Query must contain one table", whose rows it then writes.
  void BackupQuery(const String& query);
  void BackupToStream(TStream& stream, const String& query = {});
  void BackupToFile(const String& name, const String& query = {});
  void Restore() { RestoreText(SQL.Text()); }
  void RestoreFromFile(const String& name);

  THandler<void(TDADump&, const String& table, int number, int count, int percent)> OnBackupProgress;
  THandler<void(TDADump&, int percent)> OnRestoreProgress;
  THandler<void(TDADump&, Exception&, const String& sql, TErrorAction&)> OnError;  // while restoring

 protected:
  void Notification(TComponent* component, TOperation operation) override;
  void AssignTo(TPersistent& target) const override;

  virtual Own<TDAScript> CreateScript() = 0;
  // Whether an INSERT can hold the column's values.
  virtual bool CanWrite(const TFieldDesc& /*column*/) const { return true; }
  virtual String GetHeader() { return {}; }  // makes the session read what the dump has written
  // Appends a text as a literal. The base leaves line breaks as they are.
  virtual void AppendText(String& line, StringView text) const;
  // The same for a date or time stamp, which is written year first.
  virtual void AppendTime(String& line, StringView text) const { AppendText(line, text); }
  virtual void AppendReal(String& line, double value) const;  // with all its digits
  virtual StringView EmptyLob(bool /*isText*/) const { return u"''"; }
  // Texts and bytes that are too long for a literal are variables of an INSERT, LONG1 and so on; the last
  // operation writes the statement that gives them their values and runs it.
  virtual bool IsTooLong(StringView /*text*/) const { return false; }
  virtual bool IsTooLong(const Bytes& /*bytes*/) const { return false; }
  virtual String WithVariables(const String& insert, const std::vector<Variant>& /*values*/) const {
    return insert;
  }

 private:
  void Add(StringView line);
  void AppendValue(String& line, TCustomDADataSet& data, TField& field, String& buffer,
                   std::vector<Variant>& longValues) const;
  void BackupTable(String table, const String& query, int number, int count);
  void RestoreText(const String& text);

  TCustomDAConnection* FConnection = nullptr;
  TStream* FStream = nullptr;  // while a backup goes there
};

}  // namespace tervak
