#pragma once

#include "tervak/oracle/exact_values.h"
#include "tervak/oracle/exec_thread.h"
#include "tervak/oracle/ora_cursor.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oracle/session_zone.h"
#include "tervak/provider/record_set.h"

namespace tervak {

class TOCICommand;
enum TNlsParamType : int;

// The types of Oracle values in records, beside those of data_types.h:
//   dtDate, dtTime, dtDateTime   7 bytes, see ora_date.h
//   dtOraBlob to dtCFile         TOraLob, TOraFile
//   dtTimeStamp to dtNumber      TOraTimeStamp, TOraInterval, TOraNumber
//   dtCursor                     TOraCursor
//   dtObject to dtTable, dtXML, dtAnyData   TOraObject and its kinds
// An XMLTYPE column is a memo of its text unless a rule maps it; its sub type is dtXML.
// Null indicators are those of the call interface: 2 bytes, -1 for null.
class TOCIRecordSetClass : public TCRRecordSetClass {
 public:
  static const TOCIRecordSetClass& Get();
  Own<TCRRecordSet> Make() const override;
  Own<TFieldDesc> CreateFieldDesc() const override;  // a TOCIFieldDesc
  int GetBufferSize(TDataTypeCode type, int length) const override;
  bool IsBlobDataType(TDataTypeCode type) const override;
  bool IsObjectDataType(TDataTypeCode type) const override { return IsObjectType(type); }
  bool IsSharedObjectDataType(TDataTypeCode type) const override;
  bool IsVariantDataType(TDataTypeCode type) const override;
  void GetDateFromBuf(const void* buf, void* date, bool hasParent, TDateFormat format) const override;
  void PutDateToBuf(void* buf, const void* date, bool hasParent, TDateFormat format) const override;
};

// Length is what a value may take, in units of the record: bytes or UTF-16 units. CharLength is what the
// server declares, in characters.
class TOCIFieldDesc : public TCRFieldDesc {
 public:
  using TCRFieldDesc::TCRFieldDesc;
  OCIHandle DefineHandle = nullptr;  // of the command's statement
  bool TimeAsText = false;           // the record holds a time stamp's text: see prTimeStampAsString
  bool TextHasZone = false;          // and that text ends in an offset
  // In a record: the number of the value's exact form. -1: the column has none that a record could not hold.
  int ExactOffset = -1;
  // What the server is asked for.
  TDataTypeCode FetchType() const {
    if (TimeAsText) return SubDataType();
    return ExactOffset >= 0 && DataType() == dtFloat ? TDataTypeCode{dtNumber} : DataType();
  }
};

// The result of a TOCICommand: a query, or the first opened cursor that a PL/SQL block gives back in a
// parameter or as an implicit result.
//
// With prNonBlocking the statement is executed, and everything fetched, while the main thread goes on. The
// thread beside it only fills one block after another; the records are the main thread's alone. Whoever asks
// for a record that is still to come waits for it.
class TOCIRecordSet : public TCRRecordSet {
 public:
  const TCRRecordSetClass& RecordSetClass() const override { return TOCIRecordSetClass::Get(); }
  TOCICommand& Command() const;
  bool SetProp(int propId, const Variant& value) override;
  bool GetProp(int propId, Variant& value) override;
  void ExecCommand(int iters = 1, int offset = 0) override;
  void Disconnect() override;  // LOBs that were read stay readable
  void Reopen() override;      // "Reopen is not allowed" for a cursor of a block that is gone
  bool IsFullReopen() override;
  bool FieldListDependsOnParams() override;
  bool IsSelectSQLType() const override;

  bool Fetch(bool fetchBack = false) override;
  void FetchAll() override;
  void BreakFetch() override;  // also breaks off the call that runs
  void WaitForFetch() override;
  bool IsFetchIdle() const override { return !FThread && TCRRecordSet::IsFetchIdle(); }
  void SetToBegin() override;
  void SetToEnd() override;
  void SetRecordNo(int recNo) override;
  void SortItems() override;  // waits for what the background still fetches

  // --- Values in records
  int GetIndicatorItemSize() override { return 2; }
  void SetNull(const TFieldDesc* field, uint8_t* recBuf, bool value) override;
  void CreateComplexField(uint8_t* recBuf, const TFieldDesc* field) override;
  void CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc* field) override;
  Variant GetDataAsVariant(const TFieldValue& value, bool useRollback = false) override;
  void PutDataAsVariant(const TFieldSlot& slot, const Variant& value, bool isDatabaseValue = false) override;
  void GetFieldData(const TFieldDesc* field, const uint8_t* data, uint16_t& dataLen, void* dest,
                    bool needConvert) override;
  void PutFieldData(const TFieldDesc* field, const TFieldSlot& slot, const void* source, uint16_t len,
                    bool needConvert, bool isDatabaseValue) override;
  int CompareValues(const TFieldValue& a, const TFieldValue& b, TValueCompareOptions options) override;
  TExactValue GetExactValue(const TFieldDesc* field, const uint8_t* recBuf) override;
  Variant GetLongNumber(const TFieldDesc* field, const uint8_t* recBuf) override;
  bool MayHaveLongNumber(const TFieldDesc* field, const uint8_t* recBuf) override;
  std::optional<int> CompareLongNumbers(const TFieldDesc* field, const uint8_t* a, const uint8_t* b) override;
  void KeepLongNumber(const TFieldDesc* field, uint8_t* recBuf, const Variant& value) override;
  void TakeField(const TFieldDesc* field, uint8_t* recBuf, TCRRecordSet& source, const TFieldDesc* column,
                 uint8_t* row) override;
  // Of a time stamp in a field that shows none: minutes east of UTC.
  std::optional<int> GetUtcOffset(const TFieldDesc* field, const uint8_t* recBuf);
  uint32_t GetNanosecondsBelowMs(const TFieldDesc* field, const uint8_t* recBuf);  // of a time stamp
  // What a time stamp that was just set has beyond its field. Without an offset the one of the value before stays.
  void PutTimeDetails(const TFieldDesc* field, uint8_t* recBuf, std::optional<int> offset,
                      uint32_t nanosecondsBelowMs);
  void InitRecord(uint8_t* recBuf) override;
  void FreeData() override;

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  Own<TCRCommand> CreateCommand() override;
  void CreateFieldDescs() override;
  bool NeedDescribeFields() const override;
  bool SkipFillFieldsInfo() const override { return false; }
  String GetQueryText() const override;
  TCRTablesColumns ReadTablesColumns(TSQLObjectsInfo& tables) override;
  void DetectIdentityField() override;
  bool AutoClose() const override { return FAutoClose; }
  void InternalPrepare() override;
  void InternalUnPrepare() override;
  void InternalClose() override;
  void InitRecordSize() override;
  bool TestNull(const TFieldDesc* field, uint8_t* recBuf) override;
  TDataTypeCode GetDecryptDataType(TDataTypeCode type) const override;

  void ExecFetch(bool disableInitFields) override;
  bool CheckFetchBreak() override;
  void AllocFetchBuffer() override;
  void FreeFetchBuffer() override;
  int FetchBlock(TBlockHeader* block, bool fetchBack) override;
  bool IsScrollable() const override;  // with a client library
  void AddFetchedRows(TBlockHeader* block, int count, bool fetchBack) override;

 private:
  int FillBlock(TBlockHeader* block, bool fetchBack);
  // How a column gets from the server into the records: where the call writes its value, and what is done
  // with it afterwards.
  struct TFetchColumn {
    enum TAction : uint8_t {
      Text,  // the next two lie in the record already, but for their NUL
      WideText,
      Plain,     // there is nothing left to do
      HeapText,  // from here on values come by way of the fetch buffer
      HeapWideText,
      HeapBytes,
      Int64,  // from here on NUMBER values
      UInt64,
      Bcd,
      FmtBcd,
      Number,
      RoundedNumber,  // to a double
      SQLTime,        // from here on values that objects take
      TimeText,
      MemoText,  // text that is shown as a memo, behind its length
      XmlText,   // likewise, of an XMLTYPE value
      Handle,    // the record's object has the cell that is filled
      Pieces     // a callback appends them to the record's blob
    };
    TOCIFieldDesc* Field;
    TAction Action;
    int Indicator;     // offset in the record
    int Slot = -1;     // offset in a row of the fetch buffer
    int Objects = -1;  // the first of a block's in FTimes or FXmls
  };

  static TFetchColumn::TAction ChooseAction(const TOCIFieldDesc& field);
  static int SlotSize(TFetchColumn::TAction action, const TOCIFieldDesc& field);

  struct TColumnInfo;
  void AddColumnDescs(OCIHandle stmt);
  void CheckColumns();
  [[noreturn]] static void RaiseUnsupported(const TColumnInfo& column);
  uint32_t CountColumns(OCIHandle stmt);
  TColumnInfo DescribeColumn(OCIHandle stmt, uint32_t position);
  void SetFieldType(TOCIFieldDesc& field, const TColumnInfo& column);
  void SetLength(TOCIFieldDesc& field, const TColumnInfo& column, TDataTypeCode type, TDataTypeCode subType);
  static TColumnInfo DescribeAttribute(const TAttribute& attribute, uint16_t& dbType);
  void SetAttributeFieldType(TOCIFieldDesc& field);
  int GetNlsFormatLength(TNlsParamType param, int fractionDigits);

  void Execute();
  void FindFetchCursor();
  bool IsCursorExecuted(TOraCursor& cursor);
  void SetCommandType();
  void ReleaseGivenCursor();
  void DescribeIfNeeded(bool disableInitFields);

  void DefineBlock(TBlockHeader* block);  // what is fetched next goes there
  void DefineColumns(TBlockHeader* block);
  void CreateObjects(TBlockHeader* block);
  void MoveRecords(TBlockHeader* block, int rows);
  std::optional<TOCINumberValue> ExactNumber(const TOCIFieldDesc& field, const uint8_t* recBuf);
  std::optional<TOCINumberValue> AttributeNumber(const TOCIFieldDesc& field, const uint8_t* recBuf);
  void PutAttributeNumber(const TOCIFieldDesc& field, uint8_t* recBuf, const Variant& value);
  TOraTimeStamp* AttributeTime(const TOCIFieldDesc& field, const uint8_t* recBuf);  // null for null
  std::optional<TOCIDateTime> ExactTime(const TOCIFieldDesc& field, const uint8_t* recBuf);
  void KeepExactValue(const TOCIFieldDesc& field, uint8_t* recBuf, const TOCINumberValue& value);
  void KeepExactValue(const TOCIFieldDesc& field, uint8_t* recBuf, const TOCIDateTime& value);
  void ConvertColumn(const TFetchColumn& column, TBlockHeader* block, int rows);
  struct TFetchedRows;
  void ConvertTexts(const TFetchedRows& rows);
  void ConvertNumbers(const TFetchedRows& rows);
  void ConvertObjects(const TFetchedRows& rows);
  const TOCIDateTime& FetchedTime(const TFetchColumn& column, int row);
  void ReadFetchedLobs(const TFetchColumn& column, TBlockHeader* block, int rows);
  static int32_t PieceCallback(void* context, OCIHandle define, uint32_t iteration, void** buffer,
                               uint32_t** length, uint8_t* piece, void** indicator, uint16_t** returnCode);

  int FetchWindow(int rows, bool fetchBack);
  void MoveWindow(int position);
  void ScrollToEnd();

  void StartFetch(bool execute);
  bool FinishFetch();  // waits
  void StopFetch() noexcept;
  bool GrowFetchRows(int fetched);
  void EndFetchAll();

  // A record's number counts while the record still has what the value was rounded to.
  struct TExactNumber {
    TOCINumberValue Number;
    double Rounded;
  };
  TExactValues<TExactNumber> FExactNumbers;
  TExactValues<TOCIDateTime> FExactTimes;

  bool FAutoClose = false, FDeferredLobRead = false, FHideRowId = true, FOpenNext = false;
  Ref<TOraCursor> FFetchCursor;      // the rows come from it
  std::vector<String> FColumnNames;  // as the fields were made from them
  std::vector<TFetchColumn> FFetchColumns;
  std::vector<Ref<TOraTimeStamp>> FTimes;
  std::vector<Ref<TOraXML>> FXmls;
  TSessionZone FSessionZone;              // while values WITH LOCAL TIME ZONE are read with their offset
  TBlockHeader* FMovedBlock = nullptr;    // small records are fetched into it, and move on to the store
  TBlockHeader* FDefinedBlock = nullptr;  // the columns are defined to go there
  TBlockHeader* FFetchedBlock = nullptr;  // being filled

  // Of a scrollable cursor: how many rows lie before the first and the one behind the last that is here.
  int FWindowStart = 0, FWindowEnd = 0;

  Own<TExecThread> FThread;            // works on the next line
  TBlockHeader* FNextBlock = nullptr;  // allocated, not linked yet
  int FFetchedCount = 0;               // its outcome
  std::exception_ptr FFetchError;
  bool FOpening = false;      // it also executes
  bool FFetchingAll = false;  // the next block follows at once
  int FSavedFetchRows = 0;    // from before FetchAll took larger blocks; 0 = it did not
};

}  // namespace tervak
