#pragma once

#include <atomic>
#include <span>

#include "tervak/common/memory.h"
#include "tervak/provider/connection.h"
#include "tervak/provider/encryptor.h"
#include "tervak/recordstore/mem_data.h"

namespace tervak {

class TCRRecordSet;

constexpr int kDefaultFetchRows = 25;  // of who sets none

using TFieldDescArray = std::vector<TFieldDesc*>;
struct TKeyAndDataFields {
  TFieldDescArray KeyFieldDescs, DataFieldDescs;
};

// What a connection answers for the record sets of its provider: their type rules, and how to make one. A
// provider has one constant object of a descendant; its record sets answer it from RecordSetClass().
class TCRRecordSetClass : public TRecordSetClass {
 public:
  virtual Own<TCRRecordSet> Make() const = 0;
  Own<TFieldDesc> CreateFieldDesc() const override;  // a TCRFieldDesc
};

class TCRFieldDesc : public TFieldDesc {
 public:
  using TFieldDesc::TFieldDesc;

  TDataTypeCode GetMapDataType() const override { return Converter ? Converter->DestType : DataType(); }
  int GetMapLength() const override { return Converter ? MapLength : Length; }

  // The column's own name as SQL text has it, quoted always or only when it must be. Kept: an actual name
  // that changes later is not seen.
  const String& GetActualNameForSQL(const TSQLInfo& sqlInfo, bool quoteNames);
  // Closes the field to changes, or lifts Required, when it is not a column of the updating table.
  virtual void ApplyUpdatingTable(bool setReadOnly, const TCRTableInfo* updatingTable);

  // The column as the provider described it; -1 where the type has none.
  uint16_t DBType = 0;
  int DBLength = -1, DBScale = -1;
  bool National = false;

  TCRTableInfo* TableInfo = nullptr;  // the table it comes from, when known
  bool HasOpenOrigin = false;         // TCRRecordSet::SettleOrigins finds the table
  String DefaultExpr;                 // the text of the column's default value

  int EncryptedBit = -1;     // in the records; -1: the column is not encrypted
  bool InFirstPart = false;  // of records that are fetched in parts

  // Type mapping, attached by the record set. The rule is a copy: the collections may be filled anew.
  struct TMapping {
    TDataTypeCode FieldType;
    int FieldLength, FieldScale;
    String Format;
    bool IgnoreErrors;
  };
  std::optional<TMapping> MapRule;                // without a Converter: wanted, but nothing can convert it
  const TOnDemandConverter* Converter = nullptr;  // null: shown as it is stored
  int MapLength = 0, MapScale = 0;
  bool MapHasValueLen = false;

 private:
  String FNameForSQL[2];
  bool FIsForeign = false;  // ReadOnly only because of its table
};

// What a record set tells and asks its dataset. Each may be empty.
struct TRecordSetHooks {
  THandler<void(bool success)> OnAfterExecFetch;
  // Raises an error in the form in which the record set's user knows them.
  void (*RaiseAsKnown)(const EDAError& error) = nullptr;
  THandler<void(bool& cancel)> OnBeforeFetch;  // before each block; cancel ends the fetch
  THandler<void()> OnAfterFetch;
  THandler<void()> OnBeforeReopen;
  // The key columns of a table in the database, ";" between them.
  std::function<String(const String& tableName)> OnGetKeyList;
  // Runs a question to the database, with the connection in use.
  std::function<void(const std::function<void()>& ask)> OnAskDatabase;
};

// The result of a command, fetched block by block straight into the record store.
//
// The dataset makes it through the connection, sets properties and hooks, gives it SQL text and parameters,
// and opens it; moving through the records fetches further blocks.
//
// A provider writes RecordSetClass, CreateCommand and CreateFieldDescs (of the store), and FetchBlock: it
// fills the records of a block's items, whose complex slots are zero and whose headers it leaves alone. The
// command's cursor state drives everything: csInactive and csFetched mean that there is nothing more to fetch.
class TCRRecordSet : public TMemData, public TRecordSetHooks {
 public:
  const TCRRecordSetClass& RecordSetClass() const override = 0;
  TCRCommand& GetCommand() const { return *FCommand; }
  void SetComponent(TComponent* component) { FCommand->Component = component; }
  virtual void SetConnection(TCRConnection* connection) { FCommand->SetConnection(connection); }
  virtual void SetTransaction(TCRTransaction* transaction) { FCommand->SetTransaction(transaction); }
  virtual void SetCommandSQL(const String& sql) { FCommand->SetSQL(sql); }
  virtual bool SetProp(int propId, const Variant& value);
  virtual bool GetProp(int propId, Variant& value);

  void Prepare() override;
  void Reopen() override;  // executes again; the fields stay as described
  bool IsFullReopen() override { return false; }
  virtual void Disconnect();                     // lets go of the server's side and keeps the rows
  bool FetchesAll() const { return FFetchAll; }  // at open
  virtual void ExecCommand(int iters = 1, int offset = 0);

  bool Fetch(bool fetchBack = false) override;
  virtual void FetchAll();
  // From any thread: what runs on the server ends with an error, or else the next block does.
  virtual void BreakFetch() {
    FFetchBreak = true;
    FCommand->BreakExec();
  }
  bool HasFetchFailed() const { return FFetchFailed; }  // there may be further rows
  // Raises an error of its rows or values. The connection's owner hears of it first, and may close this.
  [[noreturn]] void RaiseError(TCRConnection& connection, EDAError& error);
  virtual void WaitForFetch() {}     // for a fetch in the background
  virtual bool IsFetchIdle() const;  // no rows are left to fetch
  virtual bool RowsReturn() const { return IsSelectSQLType(); }
  virtual bool IsSelectSQLType() const;

  // --- Where fields come from, and what an update writes and finds rows by
  void InitUpdatingTable();  // once per open
  void ClearUpdatingTable();
  TCRTableInfo* GetUpdatingTableInfo() const;  // null when there is none
  // The text of a join does not always tell where a column comes from. Then the database is asked, before
  // anything is written; MarkUpdatingTableFields closes the fields of other tables.
  void SettleOrigins();
  bool TakeNewOrigins() { return std::exchange(FHasNewOrigins, false); }  // the database was asked since
  bool NamesNoTable() const { return FNamesNoTable; }
  const TCRTablesInfo& TablesInfo() const { return FTablesInfo; }  // lives as long as the fields
  TFieldDesc* IdentityField() const { return FIdentityField; }
  TFieldDesc* FirstKeyField() const { return FFirstKeyField; }  // the first of prKeyFields
  void DetectFirstKeyField();
  void ClearFirstKeyField() { FFirstKeyField = nullptr; }
  void MarkUpdatingTableFields(bool allWritable = false);  // whatever prSetFieldsReadOnly says
  TFieldDescArray GetKeyFieldDescs();     // by prKeyFields, else the identity field, else OnGetKeyList
  TFieldDescArray DetectKeyFieldDescs();  // the database's key; none when the query lacks a part of it
  TFieldDescArray GetDataFieldDescs(bool allTables = false);
  TKeyAndDataFields GetKeyAndDataFields(bool allTables = false);
  TFieldDescArray ParseFieldNames(StringView names, bool check);  // ";" between them; check: all must exist

  // A statement that reads records of another record set tells how their fields are called there: type rules
  // and the list of encrypted fields go by those names. Empty: as the column.
  std::function<String(StringView column)> OnGetFieldName;

  // --- Type mapping
  TCRMapRules& MapRules() { return *FMapRules; }  // the dataset's
  // The rule for a column: the dataset's rules go before the connection's, those by name before those by
  // type.
  const TCRMapRule* FindMapRuleForField(StringView name, uint16_t dbType, int dbLength, int dbScale) const;
  // For a provider that describes a column: the type to fetch it as, null to decide itself.
  const TFetchConverter* GetMapRuleConverter(StringView name, uint16_t dbType, int dbLength,
                                             int dbScale) const;

  // --- Encryption. The fields named by prEncryptedFields are decrypted when they are fetched.
  const TCREncryptor* Encryptor() const { return FEncryptor; }
  void SetEncryptor(const TCREncryptor* encryptor);  // stays the caller's
  // Before a record is written: a misspelt name, which no table of the query has, would leave it in the clear.
  void CheckEncryptedFields();
  // The database has the value of a field in its encrypted form. A table may have plain values, too.
  bool IsEncrypted(const TFieldDesc* field, const uint8_t* recBuf) const;
  void SetEncrypted(const TFieldDesc* field, uint8_t* recBuf, bool value);
  void DecryptField(const TFieldDesc* field, uint8_t* recBuf);  // that has what the database has

  // --- Values that lose digits in a record, as a double or a time stamp of milliseconds does
  struct TExactValue {
    String Text;                 // empty: the record has all there is
    TDataTypeCode DataType = 0;  // that a parameter takes the text as
  };
  virtual TExactValue GetExactValue(const TFieldDesc* /*field*/, const uint8_t* /*recBuf*/) { return {}; }
  bool SameValue(const TFieldDesc* field, uint8_t* recBuf, TCRRecordSet& other, const TFieldDesc* otherField,
                 uint8_t* otherBuf);  // to the last digit

  // --- Records in parts. With OnFetchKeys the records come without some of their fields: it describes the
  // first part by AddPartialRecord. A field that is missing reads as null until OnFetchRecord has brought it,
  // which is when somebody asks for it.
  std::function<void()> OnFetchKeys;                     // at open; set it while the store has no fields
  std::function<void(TItemHeader& item)> OnFetchRecord;  // ends with SetWhole, unless the record is gone
  uint8_t* AddPartialRecord();                           // at the end, all null
  bool IsPartial(const uint8_t* recBuf) const { return FPartOffset >= 0 && PartOf(recBuf).IsPartial; }
  TItemHeader* ItemOf(const uint8_t* recBuf) const;  // of a partial record; null when it has left the store
  // Whether a record of AddPartialRecord is still there. Its memory may hold another one by now, or old values.
  bool HoldsItem(const TItemHeader* item) const;
  void SetWhole(TItemHeader& item) { SetPartial(item, false); }
  void DropFields(
      TItemHeader& item);  // all but those of the first part, which TCRFieldDesc::InFirstPart tells
  void EnsureRecordFetched(uint8_t* recBuf, const TFieldDesc* field = nullptr) override;
  // The value of another record set's row. Objects are shared.
  virtual void TakeField(const TFieldDesc* field, uint8_t* recBuf, TCRRecordSet& source,
                         const TFieldDesc* column, uint8_t* row);

  // --- The store's operations that work differently here
  void SetNull(const TFieldDesc* field, uint8_t* recBuf, bool value) override;
  void SetTrimFixedChar(bool value) override;
  void ClearFields() override;
  void GetNextRecord(uint8_t* recBuf) override;
  void GetPriorRecord(uint8_t* recBuf) override;
  void DeleteRecord() override;
  void FilterUpdated() override;
  void SortItems() override;  // fetches everything first
  bool NeedConvertEOL() override;
  bool BookmarkValid(const TRecBookmark* bookmark) override;
  void GetFieldData(const TFieldDesc* field, const uint8_t* data, uint16_t& dataLen, void* dest,
                    bool needConvert) override;
  void PutFieldData(const TFieldDesc* field, const TFieldSlot& slot, const void* source, uint16_t len,
                    bool needConvert, bool isDatabaseValue) override;
  void DecryptFieldData(const TFieldDesc* field, TFieldValue& value) override;
  // Which fields of a record were assigned; kept with prInsertAllSetFields on.
  bool GetChanged(const TFieldDesc* field, uint8_t* recBuf) override;
  void SetChanged(const TFieldDesc* field, uint8_t* recBuf, bool value) override;
  void ClearFieldBitmap(uint8_t* recBuf);
  void InitRecord(uint8_t* recBuf) override;

  bool NeedDescribe = false;  // describe the fields again at the next open, though prepared

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  void FreedInUse() noexcept override;

  // --- For the provider
  virtual Own<TCRCommand> CreateCommand() = 0;
  // Fills up to block->ItemCount records and returns their number; fewer than that is the end. Not called by
  // a provider that replaces InternalFetch.
  virtual int FetchBlock(TBlockHeader* /*block*/, bool /*fetchBack*/) { return 0; }
  virtual void AllocFetchBuffer() {}  // FFetchBuffer for FFetchRows rows of FFetchBufferRowSize bytes
  virtual void FreeFetchBuffer();
  void InitFetchedBlock(TBlockHeader* block);       // zeroes the complex slots
  virtual bool AutoClose() const { return false; }  // the cursor is released once everything is fetched
  virtual bool NeedDescribeFields() const { return NeedDescribe || FFields->Empty(); }

  virtual void ExecFetch(bool disableInitFields);  // executes, describes, fetches the first block or all
  virtual bool InternalFetch(bool fetchBack);      // one block; whether rows came
  virtual bool CheckFetchBreak();                  // before each block; false = cancelled
  // Takes what FetchBlock has filled into the store; whether there was anything.
  bool TakeFetchedBlock(TBlockHeader* block, int rows, bool fetchBack);
  virtual void DoAfterFetch();
  TBlockHeader* AllocFetchBlock();               // FFetchRows items, ready for FetchBlock
  void GiveBackFetchBlock(TBlockHeader* block);  // frees the values of an unlinked block, and the block
  // Puts the first `count` records of a filled block into the store. A cursor that is unidirectional or
  // scrollable keeps one block: the records of the others end here.
  void LinkFetchedBlock(TBlockHeader* block, int count, bool fetchBack);
  virtual void AddFetchedRows(TBlockHeader* block, int count, bool fetchBack);
  void FreeBlockComplexFields(TBlockHeader* block);  // of every item in use
  void DropRecords(TBlockHeader* except);

  // Where the fields of a SELECT come from. With SkipFillFieldsInfo nobody finds out.
  virtual bool SkipFillFieldsInfo() const { return true; }
  // Of the query that the rows come from; "": not known.
  virtual String GetQueryText() const { return FCommand->GetSQL(); }
  virtual TCRTablesColumns ReadTablesColumns(TSQLObjectsInfo& /*tables*/) { return {}; }
  virtual void DetectIdentityField();
  TFieldDescArray FillDataFieldDescs(bool allTables);

  // The converter that shows a field as its rule wants it. `rule` becomes null when the field is that
  // already.
  const TOnDemandConverter* FindMapRule(StringView name, TDataTypeCode dataType, uint16_t dbType,
                                        int dbLength, int dbScale, const TCRMapRule*& rule) const;

  // The generic type that a value has once it is decrypted; types that cannot be encrypted give any other.
  virtual TDataTypeCode GetDecryptDataType(TDataTypeCode type) const { return type; }
  bool IsEncryptedField(StringView name) const;
  String FieldName(StringView column) const;

  bool TestNull(const TFieldDesc* field, uint8_t* recBuf) override;
  void InternalPrepare() override { FCommand->Prepare(); }
  void InternalUnPrepare() override { FCommand->Unprepare(); }
  void InternalOpen(bool disableInitFields = false) override;
  void InternalClose() override;
  void InternalInitFields() override;
  void InitRecordSize() override;
  void CheckIndexFields() override;
  void InitSortColumn(TSortColumn& column) override;

  // Records with cached changes must stay, and then all do.
  bool KeepsRecords() const override { return !FUniDirectional && !IsScrollable(); }
  bool KeepsOneBlock() const { return !KeepsRecords() && !FCacheHead; }

  Own<TCRCommand> FCommand;
  TCRTablesInfo FTablesInfo;
  int FFetchRows = kDefaultFetchRows;  // 1 to 65535, the items of a block
  bool FUniDirectional = false, FFetchAll = false;
  bool FLongStrings = true, FFlatBuffers = true;
  bool FReadOnly = false, FFullRefresh = false, FSetFieldsReadOnly = false, FInsertAllSetFields = false;
  bool FExtendedFieldsInfo = false, FDefaultValues = false;
  TFieldOrigins FFieldOrigins = foNone;
  String FKeyFields, FUpdatingTable;
  std::atomic<bool> FFetchBreak = false;
  bool FFetchFailed = false;
  bool FFetchedToEnd = false;  // the last forward block was not full
  Bytes FFetchBuffer;          // raw rows of one block
  int FFetchBufferRowSize = 0;

  int FUpdatingTableIndex = -1;
  // The rows are those of a subquery, a set operation or a procedure. FTablesInfo has what FUpdatingTable says.
  bool FNamesNoTable = false;
  bool FUpdatingTableInitialized = false;
  bool FHasOpenOrigins = false, FAskedForOrigins = false, FHasNewOrigins = false;
  TFieldDesc* FIdentityField = nullptr;
  TFieldDesc* FFirstKeyField = nullptr;

 private:
  bool* FindOption(int propId);  // null: none that is only on or off
  void FindUpdatingTable();
  void AddUpdatingTable(const String& name);
  using TFieldSpan = std::span<TCRFieldDesc* const>;
  void FindOrigins(const TCRTablesColumns* known);  // null: only what the text tells
  int TableOfColumn(const TCRColumnInfo& column, const TCRTablesColumns* known) const;
  void MatchStar(TFieldSpan fields, const TCRTablesColumns& known);
  void LeaveOpen(TFieldSpan fields);
  void AskForOrigins();
  TFieldDesc* FieldOfUpdatingTable(const String& column) const;
#pragma pack(push, 1)
  struct TPart {  // at the end of every record
    bool IsPartial = false;
    uint8_t Reserved = 0;
    TItemHeader* Item = nullptr;  // where the record lies; buffers have copies
  };
#pragma pack(pop)
  void OpenPartially();
  TPart PartOf(const uint8_t* recBuf) const { return Marshal::Read<TPart>(recBuf, FPartOffset); }
  void SetPartial(TItemHeader& item, bool isPartial);
  void AttachMapRules();
  void AttachEncryption();
  void DecryptBlock(TBlockHeader* block, int rows);
  TConvertStatus ConvertForReading(const TCRFieldDesc& field, const void* data, int len, void* dest,
                                   int& destLen);
  [[noreturn]] void RaiseConvertError(const TCRFieldDesc& field, TConvertStatus status,
                                      const TFieldValue& value);

  Own<TCRMapRules> FMapRules;
  std::vector<TFieldDesc*> FComplexFields;  // those with a slot of their own
  int FFieldBitmapOffset = -1;              // -1 = not kept
  const TCREncryptor* FEncryptor = nullptr;
  String FEncryptedFieldNames;      // as set
  TStringList FEncryptedFieldList;  // normalized
  std::vector<TFieldDesc*> FEncryptedFields;
  bool FEncryptedFieldsChecked = false;
  int FEncryptedBitmapOffset = 0;
  int FPartOffset = -1;  // -1: records come whole
  std::optional<TFieldDescArray> FKeyFieldDescs, FDataFieldDescs[2];
};

// All columns of a table, without rows.
Own<TCRRecordSet> DescribeTable(TCRConnection& connection, const String& tableName,
                                TCRTransaction* transaction = nullptr);

}  // namespace tervak
