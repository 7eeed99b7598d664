#pragma once

#include "oracle/ora_data_types.h"
#include "oracle/oracle_home.h"
#include "provider/record_set.h"

namespace tervak {

class TOCICommand;
class TOCIConnection;
class TOraCursor;

// The types of Oracle values in records, beside those of data_types.h:
//   dtDate, dtTime, dtDateTime   7 bytes, see ora_date.h
//   dtOraBlob to dtCFile         TOraLob, TOraFile
//   dtTimeStamp to dtNumber      TOraTimeStamp, TOraInterval, TOraNumber
//   dtCursor                     TOraCursor
// Null indicators are those of the call interface: 2 bytes, -1 for null.
class TOCIRecordSetClass : public TCRRecordSetClass {
 public:
  static const TOCIRecordSetClass& Get();
  Own<TCRRecordSet> Make() const override;
  Own<TFieldDesc> CreateFieldDesc() const override;  // a TOCIFieldDesc
  int GetBufferSize(TDataTypeCode type, int length) const override;
  bool IsBlobDataType(TDataTypeCode type) const override;
  bool IsSharedObjectDataType(TDataTypeCode type) const override;
  void GetDateFromBuf(const void* buf, void* date, bool hasParent, TDateFormat format) const override;
  void PutDateToBuf(void* buf, const void* date, bool hasParent, TDateFormat format) const override;
};

// Length is what a value may take, in units of the record: bytes or UTF-16 units. CharLength is the length
// that the server declares, in characters.
class TOCIFieldDesc : public TCRFieldDesc {
 public:
  using TCRFieldDesc::TCRFieldDesc;
  OCIHandle DefineHandle = nullptr;  // of the command's statement
  int FetchOffset = -1;              // of its value in a row of the fetch buffer; -1: it goes into the record
};

// The result of a TOCICommand: a query, or the first opened cursor that a PL/SQL block gives back in a
// parameter or as an implicit result.
class TOCIRecordSet : public TCRRecordSet {
 public:
  const TCRRecordSetClass& RecordSetClass() const override { return TOCIRecordSetClass::Get(); }
  TOCICommand& Command() const;
  TOCIConnection* Connection() const;
  bool SetProp(int propId, const Variant& value) override;
  bool GetProp(int propId, Variant& value) override;
  void ExecCommand(int iters = 1, int offset = 0) override;
  void Disconnect() override;  // LOBs that were read stay readable
  void Reopen() override;
  bool IsFullReopen() override;
  bool FieldListDependsOnParams() override;
  bool IsSelectSQLType() const override;
  bool RowsReturn() const override;

  // --- A command that works in the background (prNonBlocking). Waits run the main thread's queue.
  void FetchAll() override;
  void BreakFetch() override;
  void WaitForFetch() override;  // until a further record is there, or the end
  bool GetEOF() override;
  void SetToEnd() override;
  void SortItems() override;  // these three wait for the end of a fetch
  void FilterUpdated() override;
  void SetFilterText(const String& text) override;

  // --- Values in records
  int GetIndicatorItemSize() override { return 2; }
  void SetNull(const TFieldDesc* field, uint8_t* recBuf, bool value) override;
  void CreateComplexField(uint8_t* recBuf, const TFieldDesc* field) override;
  void CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc* field) override;
  Variant GetDataAsVariant(const TFieldValue& value, bool useRollback = false) override;
  void PutDataAsVariant(const TFieldSlot& slot, const Variant& value, bool isDatabaseValue = false) override;
  int CompareValues(const TFieldValue& a, const TFieldValue& b, TValueCompareOptions options) override;
  bool IsSortableDataType(TDataTypeCode type) override;
  bool DescribeFieldType(const TFieldDesc* field, TDataTypeCode& type, String& typeName, int& length,
                         int& scale) override;
};

}  // namespace tervak
