// TData, the base of every record store: the fields, the layout of a record, and access to its values.
// TMemData adds the records; a provider's record set fetches them.
//
// A record is a block of bytes:
//   0           slots of the fields that are not fdkCalculated, in their order (data_types.h)
//   RecordSize  null indicators of all fields: field n at GetIndicatorItemSize() * (n - 1); 1 = null
//   DataSize    slots of the fdkCalculated fields, CalcRecordSize bytes, then their indicators; only in
//               buffers that a dataset makes
// Fields with a parent have no slot: their values lie in the object of the top-level column.
//
// A record or buffer holds one count of every value that it points to. Copying its bytes takes
// AddRefComplexFields, giving it up FreeComplexFields. Slots of shared objects hold a TSharedObject*.
#pragma once

#include <functional>
#include <optional>

#include "tervak/recordstore/compressed_blob.h"
#include "tervak/recordstore/field_desc.h"
#include "tervak/recordstore/object_type.h"
#include "tervak/recordstore/string_heap.h"
#include "tervak/runtime/held_object.h"
#include "tervak/runtime/update_status.h"

namespace tervak {

class TCondition;
class TConstraint;
class TFilter;
struct TComparedConstants;
struct TExpressionNode;
struct TItemHeader;

struct TRecBookmark {  // 24 bytes, kept by datasets; a provider may give the numbers a meaning of its own
  int32_t RefreshIteration = 0;
  uint32_t Serial = 0;  // the item's: its memory may hold another record by now
  TItemHeader* Item = nullptr;
  int32_t Order = -1;  // record number
};
static_assert(sizeof(TRecBookmark) == 24);

struct TFieldSlot {  // where a value is written to
  uint8_t* Data = nullptr;
  uint8_t* Len = nullptr;  // the 2-byte length; null for types without one
  TDataTypeCode DataType = dtUnknown;
  int Length = 0;  // room, in the units of the length; bytes for types without one
  int Scale = 0;
  bool HasParent = false;
};

extern double SingleTolerance, DoubleTolerance;  // reals that differ by no more compare equal; 0

// Half away from zero, by the value's binary form.
double RoundToScale(double value, int scale);

// The 8-bit or UTF-16 text rules of comparison: -1, 0, 1.
int CompareTexts(AnsiView a, AnsiView b, TValueCompareOptions options);
int CompareTexts(StringView a, StringView b, TValueCompareOptions options);
int CompareByteStrings(std::span<const uint8_t> a, std::span<const uint8_t> b, TValueCompareOptions options);
int CompareVariantValues(const Variant& a, const Variant& b, TValueCompareOptions options);

class TData : public THeldObject {
 public:
  ~TData() override;

  // --- State
  bool Active() const { return FActive; }
  bool Prepared() const { return FPrepared; }
  void Open();   // a failure leaves the store closed
  void Close();  // ends closed, whatever fails
  virtual void Reopen();
  virtual bool IsFullReopen() { return true; }
  virtual void Prepare();
  virtual void UnPrepare();
  virtual void InitData();  // without records; frees nothing
  virtual void FreeData() { InitData(); }

  // --- Fields
  virtual const TRecordSetClass& RecordSetClass() const;
  TFieldDescs& Fields() const { return *FFields; }
  TFieldDesc* FindField(StringView name) const { return FFields->FindField(name); }
  TFieldDesc* FieldByName(StringView name) const { return FFields->FieldByName(name); }
  Own<TFieldDesc> CreateFieldDesc() const { return RecordSetClass().CreateFieldDesc(); }
  // Adds the attributes of an object type as fields below `parent`, and theirs.
  void AddObjectFieldDescs(TObjectType* type, TFieldDesc* parent);
  String GetArrayFieldName(TObjectType* type, int index);
  int GetFieldElements(
      const TObjectType& type) const;  // that have fields of their own; 1 when it is no array
  virtual void InitFields();           // describes the fields and lays out the record
  virtual void ClearFields();
  virtual bool FieldListDependsOnParams() { return false; }
  bool HasBlobFields() const { return FHasBlobFields; }
  bool HasComplexFields() const { return FHasComplexFields; }

  // --- The record's layout
  int RecordSize() const { return FRecordSize; }
  int DataSize() const { return FDataSize; }  // what a stored record takes
  int CalcRecordSize() const { return FCalcRecordSize; }
  int CalcDataSize() const { return FCalcDataSize; }
  virtual int GetIndicatorItemSize() { return 1; }
  int GetIndicatorSize() { return GetIndicatorItemSize() * FFields->Count(); }
  int IndicatorOffset(const TFieldDesc* field);

  // --- Record buffers
  uint8_t* AllocRecBuf();  // DataSize bytes, not cleared
  void FreeRecBuf(uint8_t* recBuf);
  virtual void InitRecord(uint8_t* recBuf);  // all null; no complex values yet
  void CreateComplexFields(uint8_t* recBuf, bool withBlobs);
  void FreeComplexFields(uint8_t* recBuf, bool withBlobs);
  void CopyComplexFields(const uint8_t* source, uint8_t* dest, bool withBlobs);
  virtual void CreateComplexField(uint8_t* recBuf, const TFieldDesc* field);
  void FreeComplexField(uint8_t* recBuf, const TFieldDesc* field);
  virtual void CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc* field);
  void AddRefComplexFields(uint8_t* recBuf, bool createMissing = false);
  std::function<void()> OnDropValues;  // values of records go that a dataset may still show
  // Completes a record of which only a part was fetched; field null = whatever field.
  virtual void EnsureRecordFetched(uint8_t*, const TFieldDesc* = nullptr) {}

  // --- Nulls. A handful of instructions for a value that is there; the rest is TestNull's.
  bool GetNull(const TFieldDesc* field, uint8_t* recBuf) {
    return (field->NullOffset < 0 || recBuf[field->NullOffset] != 0) && TestNull(field, recBuf);
  }
  virtual void SetNull(const TFieldDesc* field, uint8_t* recBuf, bool value);
  virtual bool GetChanged(const TFieldDesc*, uint8_t*) { return false; }
  virtual void SetChanged(const TFieldDesc*, uint8_t*, bool) {}
  // An indicator may say null of a blob that has a value: clears it then. False = not null.
  bool CheckBlobNull(const TFieldDesc* field, uint8_t* recBuf);

  // --- Values in the forms of the dataset's fields. False for a null; blobs and objects are delivered all
  // the same. Text gets a NUL behind it. Dest null only asks.
  bool GetField(const TFieldDesc* field, uint8_t* recBuf, void* dest, uint16_t& dataLen,
                bool needConvert = true);
  // Source null = null. `isDatabaseValue`: taken as it is, without rounding.
  void PutField(const TFieldDesc* field, uint8_t* recBuf, const void* source, uint16_t len,
                bool needConvert = true, bool isDatabaseValue = false);
  virtual void GetFieldData(const TFieldDesc* field, const uint8_t* data, uint16_t& dataLen, void* dest,
                            bool needConvert);
  virtual void PutFieldData(const TFieldDesc* field, const TFieldSlot& slot, const void* source, uint16_t len,
                            bool needConvert, bool isDatabaseValue);
  virtual bool NeedConvertEOL() { return false; }  // expand lone line feeds of text that is read

  // --- Values where they lie. The field must not be null.
  TFieldValue GetFieldValue(const TFieldDesc* field, uint8_t* recBuf);
  TFieldSlot GetFieldSlot(const TFieldDesc* field, uint8_t* recBuf) const;  // not of a child field
  TFieldValue GetMappedValue(const TFieldDesc* field, uint8_t* recBuf);
  // The readable form of a stored value: decrypted, converted by the type mapping. What has to be made goes
  // to value.Buffer, heap types as their forms in the record.
  virtual void DecryptFieldData(const TFieldDesc*, TFieldValue&) {}

  // --- Fields of objects
  void GetChildField(const TFieldDesc* field, uint8_t* recBuf, TFieldValue& value);
  bool GetChildFieldIsNull(const TFieldDesc* field, uint8_t* recBuf);
  void PutChildField(const TFieldDesc* field, uint8_t* recBuf, const TFieldValue& value);

  // --- Variants
  Variant GetFieldAsVariant(const TFieldDesc* field, uint8_t* recBuf, bool useRollback = false);
  Variant GetMappedFieldAsVariant(const TFieldDesc* field, uint8_t* recBuf, bool useRollback = false);
  void PutFieldAsVariant(const TFieldDesc* field, uint8_t* recBuf, const Variant& value,
                         bool isDatabaseValue = false);
  virtual Variant GetDataAsVariant(const TFieldValue& value, bool useRollback = false);
  virtual void PutDataAsVariant(const TFieldSlot& slot, const Variant& value, bool isDatabaseValue = false);

  // --- Decimals that a dtFloat field has rounded. A store may keep them beside their records.
  virtual Variant GetLongNumber(const TFieldDesc*, const uint8_t* /*recBuf*/) { return {}; }  // empty: none
  // A quick answer for every read: false when there is none for sure.
  virtual bool MayHaveLongNumber(const TFieldDesc*, const uint8_t* /*recBuf*/) { return false; }
  // Of two records that are alike as doubles; nothing when one of them has no such decimal.
  virtual std::optional<int> CompareLongNumbers(const TFieldDesc*, const uint8_t* /*a*/,
                                                const uint8_t* /*b*/) {
    return std::nullopt;
  }
  // Of what the field was just set to; a double gives up what was kept.
  virtual void KeepLongNumber(const TFieldDesc*, uint8_t* /*recBuf*/, const Variant& /*value*/) {}

  // --- Comparison: -1, 0, 1. The first value's type gives the rule; the second is usually a record's.
  virtual int CompareValues(const TFieldValue& a, const TFieldValue& b, TValueCompareOptions options);
  int CompareFieldValue(const TFieldValue& value, const TFieldDesc* field, uint8_t* recBuf,
                        TValueCompareOptions options = vcNone, bool useMapped = false);
  // For a dtFloat field that is alike as a double: by all digits. A value that is a double itself has no more.
  int CompareDigits(const Variant& value, const TFieldDesc* field, uint8_t* recBuf);
  // The field in two records; not for nulls.
  int CompareFields(const TFieldDesc* field, uint8_t* a, uint8_t* b, TValueCompareOptions options);
  TValueCompareOptions GetSortOptions(TSortType type);

  // --- Blobs of a record
  TSharedObject* GetFieldObject(const TFieldDesc* field, const uint8_t* recBuf) const;  // not counted
  TBlob* GetBlob(const TFieldDesc* field, uint8_t* recBuf);  // not counted; "Field is not BLOB"
  void SetBlob(const TFieldDesc* field, uint8_t* recBuf, Ref<TBlob> blob);  // gives up no older one
  uint32_t ReadBlob(const TFieldDesc* field, uint8_t* recBuf, uint32_t position, uint32_t count, void* dest,
                    bool fromRollback = false, bool asUnicode = false);
  void WriteBlob(const TFieldDesc* field, uint8_t* recBuf, uint32_t position, uint32_t count,
                 const void* source, bool isUnicode = false);
  void TruncateBlob(const TFieldDesc* field, uint8_t* recBuf, uint32_t newSize, bool isUnicode = false);
  uint32_t GetBlobSize(const TFieldDesc* field, uint8_t* recBuf, bool fromRollback = false,
                       bool asUnicode = false);
  void SetBlobSize(const TFieldDesc* field, uint8_t* recBuf, uint32_t newSize, bool onRollback = false,
                   bool asUnicode = false);

  // --- Records
  virtual void GetRecord(uint8_t* recBuf) = 0;
  virtual void CopyCurrentRecord(uint8_t* recBuf) { GetRecord(recBuf); }  // whether hidden or not
  virtual void GetNextRecord(uint8_t* recBuf) = 0;                        // null only moves
  virtual void GetPriorRecord(uint8_t* recBuf) = 0;                       // null only moves
  virtual void PutRecord(uint8_t* recBuf) = 0;
  virtual void AppendRecord(uint8_t* recBuf) = 0;
  virtual void InsertRecord(uint8_t* recBuf) = 0;
  virtual void UpdateRecord(uint8_t* recBuf) = 0;
  virtual void DeleteRecord() = 0;
  // The dataset's edit: the stored record gets complex values of its own, so that recBuf keeps the old ones.
  virtual void EditRecord(uint8_t* recBuf);
  virtual void PostRecord(uint8_t* recBuf);
  void CancelRecord(uint8_t* recBuf);
  virtual bool GetEOF() { return FEof; }
  virtual bool GetBOF() { return FBof; }
  virtual void SetToBegin();
  virtual void SetToEnd();
  virtual int GetRecordCount() { return FRecordCount; }
  virtual int GetRecordNo() { return -1; }  // from 1; 0 = none
  virtual void SetRecordNo(int) {}

  virtual void GetBookmark(TRecBookmark& bookmark);
  virtual void SetToBookmark(const TRecBookmark* bookmark);
  virtual bool BookmarkValid(const TRecBookmark* bookmark);
  virtual int CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b);

  // --- Cached updates
  bool CachedUpdates() const { return FCachedUpdates; }
  void SetCachedUpdates(bool value);                                // off cancels what is cached
  bool LocalUpdate = false;                                         // changes stay here for good
  virtual TUpdateStatus GetUpdateStatus() { return usUnmodified; }  // of the current record
  virtual TUpdateAction GetUpdateResult() { return uaNotApplied; }  // of the current record
  virtual bool GetUpdatesPending() { return false; }
  virtual bool HasModifiedOrDeleted() { return false; }
  virtual void SetCacheRecBuf(uint8_t* /*newRecBuf*/, uint8_t* /*oldRecBuf*/) {}
  virtual void ApplyUpdates(int /*kinds*/) {}  // UpdateKinds(ukInsert, ...)
  virtual void CommitUpdates() {}
  virtual void CancelUpdates() {}
  virtual void RevertRecord() {}
  virtual void GetOldRecord(uint8_t*) {}

  // --- Filters and constraints
  virtual void SetFilterText(const String& text);
  String GetFilterText() const;
  bool HasFilter() const;
  virtual void FilterUpdated() {}                                           // the filters changed
  virtual void SetFilterItemTypes(int types) { FFilterItemTypes = types; }  // UpdateKinds(usModified, ...)
  void BeginFindRecord() { FFindRecordMode = true; }
  void EndFindRecord() { FFindRecordMode = false; }
  // condition_eval.cpp. Evaluates on FilterRecBuf; `field` reads as `value` (null = null) instead.
  bool EvalCondition(const TExpressionNode* node, const TFieldDesc* field = nullptr,
                     const TFieldValue* value = nullptr);
  bool MatchPattern(StringView text, StringView pattern) const;
  void CheckFieldConstraint(const TFieldDesc* field, uint8_t* recBuf, const TFieldValue* value,
                            TConstraint* constraint);  // raises its message
  void CheckRecordConstraints(uint8_t* recBuf, const std::vector<Own<TConstraint>>& constraints);
  std::vector<Own<TConstraint>> Constraints, FieldConstraints;

  // --- Options
  bool AutoInitFields = true;  // the data source describes the fields; they go when the store closes
  bool SparseArrays = false;   // one field for all elements of an array
  bool SetEmptyStrToNull = false;
  bool EmptyStrIsNull = false;  // the server keeps no empty texts
  bool FilterCaseInsensitive = false;
  bool FilterNoPartialCompare = false;
  bool TrimFixedChar() const { return FTrimFixedChar; }
  bool TrimVarChar() const { return FTrimVarChar; }
  virtual void SetTrimFixedChar(bool value) { FTrimFixedChar = value; }
  virtual void SetTrimVarChar(bool value) { FTrimVarChar = value; }

  // --- Hooks of the owner; each may be empty. The first three write the change that is being made to the
  // database, before the store takes it; what they raise leaves the store unchanged.
  std::function<void()> OnPerformAppend, OnPerformDelete, OnPerformUpdate;
  std::function<void()> OnPerformLock, OnPerformUnLock;
  std::function<void(TUpdateKind kind, TUpdateAction& action, bool isLast)> OnApplyRecord;
  std::function<void()> OnApplyUpdatesDone;
  std::function<void()> OnFieldsDescribed;  // the time to add calculated fields
  std::function<void()> OnFieldsChanged;
  std::function<bool(uint8_t*recBuf)> OnFilterRecord, OnMasterDetailFilter;
  // Computes the calculated fields of `target`, whose data come from `source` (null: are there already).
  std::function<void(uint8_t* target, const uint8_t* source)> OnCalcRecordFields;

  TStringHeap StringHeap;

 protected:
  // Calls each(field) for the blobs that lie in the record itself.
  template <class Each>
  void ForBlobs(Each each) const {
    if (!FHasBlobFields) return;
    for (const TFieldDesc* field : *FFields)
      if (field->IsBlob() && !field->HasParent() && field->FieldDescKind != fdkCalculated) each(field);
  }
  TBlob* FindBlob(const TFieldDesc* field, const uint8_t* recBuf) const;  // null when there is none
  void CommitBlobs(const uint8_t* recBuf);
  TData();
  void BeforeDestruction() noexcept override;

  virtual void InternalPrepare() {}
  virtual void InternalUnPrepare() {}
  virtual void InternalOpen(bool /*disableInitFields*/ = false) {}
  virtual void InternalClose() {}
  virtual void CreateFieldDescs() {}  // the provider describes its result here
  virtual void InternalInitFields();  // builds the list of fields
  virtual void InitRecordSize();      // lays out the data; see also NullOffset
  void InitCalcDataSize();
  virtual bool TestNull(const TFieldDesc* field, uint8_t* recBuf);

  bool MatchesList(TComparedConstants& constants, const String& text) const;
  bool EvalComparison(const TExpressionNode* node, const TFieldDesc* field, const TFieldValue* value);

  static void Call(const std::function<void()>& hook) {
    if (hook) hook();
  }

  Own<TFieldDescs> FFields;
  Own<TFilter> FFilter;
  uint8_t* FFilterRecBuf = nullptr;  // what conditions are evaluated on
  int FRecordSize = 0, FDataSize = 0, FCalcRecordSize = 0, FCalcDataSize = 0;
  int FRecordNoOffset = 0, FRecordCount = 0;
  int FFilterItemTypes = UpdateKinds(usUnmodified, usModified, usInserted);
  bool FActive = false, FPrepared = false;
  bool FBof = true, FEof = true;
  bool FCachedUpdates = false;
  bool FFindRecordMode = false;
  bool FHasBlobFields = false, FHasComplexFields = false;
  bool FTrimFixedChar = false, FTrimVarChar = false;

 private:
  bool IsNullText(const TFieldSlot& slot) const;  // an empty text that stands for null
  String ComparedText(const TFieldValue& value);
  void CheckNewValue(const TFieldDesc* field, uint8_t* recBuf, const void* source, uint16_t len,
                     bool needConvert, bool isDatabaseValue);
  void MakeNamesUnique();
  static String ChildPath(const TFieldDesc* field, const TFieldDesc*& root);
};

// A record buffer for a while. It holds no counts of its own.
class RecBufHolder {
 public:
  explicit RecBufHolder(TData& data) : FData(data), FBuf(data.AllocRecBuf()) {}
  ~RecBufHolder() { FData.FreeRecBuf(FBuf); }
  RecBufHolder(const RecBufHolder&) = delete;
  RecBufHolder& operator=(const RecBufHolder&) = delete;
  operator uint8_t*() const { return FBuf; }

 private:
  TData& FData;
  uint8_t* FBuf;
};

}  // namespace tervak
