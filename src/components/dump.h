#pragma once

#include "tervak/components/script.h"

namespace tervak {

// Writes tables, or the result of a query, as SQL that puts the rows back.
//
// A dump begins with the provider's header. Then come a DELETE for each table, children before their parents, and
// an INSERT for every row, parents first. Foreign keys that allow no such order rest meanwhile, and columns that the
// database numbers take the numbers of the dump. Binary values are written as hexadecimal text.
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
  // All or nothing: an error that OnError does not wave through leaves the tables as they were. Within a
  // transaction of the application, and without AutoCommit, nothing is committed, unless keys have to rest or a table
  // numbers its rows: to alter a table commits.
  void Restore();
  void RestoreFromFile(const String& name);

  THandler<void(TDADump&, const String& table, int number, int count, int percent)> OnBackupProgress;
  THandler<void(TDADump&, int percent)> OnRestoreProgress;
  THandler<void(TDADump&, Exception&, const String& sql, TErrorAction&)> OnError;  // while restoring

 protected:
  void Notification(TComponent* component, TOperation operation) override;
  void AssignTo(TPersistent& target) const override;

  struct TDumpTable {
    String Name;                                    // as statements have it
    std::pair<String, String> DictionaryName = {};  // with its owner; empty when it cannot be told
    std::vector<String> Made = {};                  // columns whose values the database computes
    // The column that the database numbers, if there is one, and the statements around rows that bring their
    // numbers with them.
    String Numbered = {}, TakeNumbers = {}, NumberAgain = {};
  };
  // A foreign key that refers to a table of the dump, with the statements that it needs when it must rest.
  struct TForeignKey {
    size_t Child, Parent;         // numbers of the tables; Child may be kOutside
    String Rest, Check, PutBack;  // Check raises when rows lack their parents
  };
  static constexpr size_t kOutside = SIZE_MAX;

  virtual Own<TDAScript> CreateScript() = 0;
  // Whether an INSERT can hold the column's values.
  virtual bool CanWrite(const TFieldDesc& /*column*/) const { return true; }
  virtual String GetHeader() { return {}; }  // makes the session read what the dump has written
  // Completes what is known of the tables.
  virtual std::vector<TForeignKey> ReadDictionary(std::vector<TDumpTable>& /*tables*/) { return {}; }
  // For a table with the rows of the dump, which holds the same statement; for one whose old rows are back; and when
  // these are refused.
  enum TPutBack { pbRestored, pbUndone, pbAnyhow };
  // The statement that puts back what `sql` has changed about a table: a key that rests, a column that takes
  // numbers. "" for other statements.
  virtual String PutBackOf(StringView /*sql*/, TPutBack) const { return {}; }
  // Runs `body`, which opens datasets and reads them.
  virtual void WithSession(const std::function<void()>& body) { body(); }
  // Runs `body`, which restores a dump, and gives back the session as it was.
  virtual void WithFormats(const std::function<void()>& body) { body(); }
  virtual void PrepareQuery(TCustomDADataSet&) {}  // before it is opened
  // Appends a text as a literal. The base leaves line breaks as they are.
  virtual void AppendText(String& line, StringView text, const TCRFieldDesc& column) const;
  // The same for a date or time stamp, which is written year first.
  virtual void AppendTime(String& line, StringView text) const { AppendLiteral(line, text); }
  static void AppendLiteral(String& line, StringView text);
  // With all its digits.
  virtual void AppendReal(String& line, double value, const TCRFieldDesc& column) const;
  virtual StringView EmptyLob(bool /*isText*/) const { return u"''"; }
  // Texts and bytes that are too long for a literal are variables of an INSERT, LONG1 and so on; the last
  // operation writes the statement that gives them their values and runs it.
  virtual bool IsTooLong(StringView /*text*/, const TCRFieldDesc& /*column*/) const { return false; }
  virtual bool IsTooLong(const Bytes& /*bytes*/) const { return false; }
  virtual String OfVariable(const String& name, const TCRFieldDesc& /*column*/) const { return name; }
  // A value that is longer still is appended in pieces to the one that the row has, so that neither side needs room
  // for all of its text. Returns what the row begins with, or "" for other values.
  virtual StringView BeginOfPieces(const TDumpTable&, TCustomDADataSet&, TField&) { return {}; }
  virtual void AddPieces(const TDumpTable&, TCustomDADataSet&, const std::vector<TField*>& /*fields*/) {}
  virtual void RowIsWritten(TCustomDADataSet&) {}  // its large values are not needed any more
  struct TLongValue {
    Variant Value;
    const TCRFieldDesc* Column;
  };
  // `piecesFollow`: AddPieces must find the row.
  virtual String WithVariables(const String& insert, const std::vector<TLongValue>& /*values*/,
                               bool /*piecesFollow*/) const {
    return insert;
  }
  void Add(StringView line);  // to the dump

 private:
  void AppendValue(String& line, TCustomDADataSet& data, TField& field, String& buffer,
                   std::vector<TLongValue>& longValues) const;
  std::vector<TDumpTable> ChooseTables() const;
  TDumpTable TableOfQuery(const String& query) const;
  static std::vector<size_t> ParentsFirst(size_t tables, const std::vector<TForeignKey>& keys,
                                          std::vector<const TForeignKey*>& resting);
  void BackupTables(std::vector<TDumpTable> tables, const String& query);
  Own<TCustomDADataSet> OpenRows(const TDumpTable& table, const String& query);
  void BackupRows(const TDumpTable& table, TCustomDADataSet& data, bool withNames, int number, int count);
  void RestoreScript(TDAScript& script, const std::function<int(TDAScript&)>& percent);
  void RunRestore(TDAScript& script, const std::function<int(TDAScript&)>& percent);

  TCustomDAConnection* FConnection = nullptr;
  TStream* FStream = nullptr;  // while a backup goes there
};

}  // namespace tervak
