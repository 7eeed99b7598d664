// TMemDataSet, the dataset over a record store. The store holds the records and does the work of moving,
// sorting, filtering and caching changes; the dataset gives it fields, an edit state and events.
//
// A record buffer is the store's record (data.h), its calculated area and a TRecordInfo.
#pragma once

#include "tervak/recordstore/data_set_service.h"
#include "tervak/recordstore/data_set_settings.h"
#include "tervak/recordstore/field_type_map.h"
#include "tervak/recordstore/mem_data.h"
#include "tervak/recordstore/timer.h"
#include "tervak/runtime/dataset.h"

namespace tervak {

// Options of LocateRecord; the first two are TLocateOption's.
constexpr int loNearest = 4;          // the first record that is not before the key will do
constexpr int loNext = 8;             // search behind the current record
constexpr int loUp = 16;              // search backwards
constexpr int loPartialCompare = 32;  // the key may stand anywhere in the value

struct TLocalMDLink {     // the master's value that a detail field must have
  int DetailFieldNo = 0;  // a refresh makes the columns anew
  TFieldValue Value;      // the link's own copy
  Variant MasterValue;    // the same, to see whether it changed
  bool Matches = true;    // false: the master's value is none of the detail field's type
};

class TDADetailDataLink : public TDetailDataLink {
 public:
  explicit TDADetailDataLink(TMemDataSet& detail) : FDetail(detail) {}
  TDataSet* GetDetailDataSet() override;

 protected:
  void ActiveChanged() override;
  void CheckBrowseMode() override;
  void RecordChanged(TField* field) override;

 private:
  TMemDataSet& FDetail;
};

class TMemDataSet : public TDataSet {
 public:
  explicit TMemDataSet(TComponent* owner = nullptr) : TDataSet(owner) {}

  // --- The store. There is none before CreateData or SetData.
  TData* Data() const { return FData.get(); }
  virtual void CreateData();
  virtual void SetData(Own<TData> data);  // ends the present one; null = none
  bool Prepared() const { return FData && FData->Prepared(); }
  virtual void Prepare();  // describes the fields before the dataset is opened
  virtual void UnPrepare();
  TDataSetService* DataSetService() const { return FService.get(); }
  virtual void SetDataSetService(Own<TDataSetService> service);
  TDataSetService& CheckDataSetService();  // makes it when there is none of the right class

  // --- Settings
  bool RequiredFields = true;    // fields are required when their columns are
  bool NumberRange = false;      // numeric fields check the range of their columns
  bool CacheCalcFields = false;  // calculated fields are kept with the records
  bool SparseArrays() const { return FSparseArrays; }
  void SetSparseArrays(bool value);  // one field for all elements of an array; only while closed
  const String& IndexFieldNames() const { return FIndexFieldNames; }  // "A DESC; B": the local order
  virtual void SetIndexFieldNames(const String& value);

  // --- Moving
  int GetRecordCount() override { return Active() ? FData->GetRecordCount() : 0; }
  int GetRecNo() override;
  void SetRecNo(int recNo) override;
  bool BookmarkValid(const TBookmark& bookmark) override;
  int CompareBookmarks(const TBookmark& a, const TBookmark& b) override;
  bool Locate(const String& keyFields, const Variant& keyValues, int options = 0) override;
  bool Locate(const std::vector<TField*>& keyFields, const Variant& keyValues,
              int options = 0);  // skips null
  // Finds records as they are stored, whatever the dataset does meanwhile. From their own filter it is refused.
  Variant Lookup(const String& keyFields, const Variant& keyValues, const String& resultFields) override;
  void SetBlockReadSize(int size) override;

  // --- Filters
  void SetFiltered(bool value) override;
  void SetFilterOptions(int options) override { ChangeFilter(Filter(), options); }
  void SetOnFilterRecord(TFilterRecordEvent event) override;

  // --- Following a master. With all three set the records are those whose DetailFields equal the master's
  // MasterFields; names are separated by ";".
  TDataSource* MasterSource() const { return FDetailLink.DataSource(); }
  void SetMasterSource(TDataSource* source);
  const String& MasterFields() const { return FMasterFields; }
  void SetMasterFields(const String& names) { ChangeLinkFields(FMasterFields, names); }
  const String& DetailFields() const { return FDetailFields; }
  void SetDetailFields(const String& names) { ChangeLinkFields(FDetailFields, names); }
  int DetailDelay() const { return FDetailDelay; }  // ms between the master's move and the new records
  void SetDetailDelay(int ms);
  TDataSource* GetDataSource() override { return MasterSource(); }
  void GetDetailLinkFields(std::vector<TField*>& master, std::vector<TField*>& detail) override;

  // --- Editing
  TUpdateStatus UpdateStatus() override;
  std::unique_ptr<TStream> CreateBlobStream(TField& field, TBlobStreamMode mode) override;

  // --- Cached updates: changes stay in the store until they are applied.
  bool CachedUpdates() const { return FCachedUpdates; }
  void SetCachedUpdates(bool value);  // only while closed
  bool LocalUpdate() const { return FLocalUpdate; }
  void SetLocalUpdate(bool value);  // changes never leave the store
  int UpdateRecordTypes() const { return FUpdateRecordTypes; }
  void SetUpdateRecordTypes(int types);  // UpdateKinds(usModified, ...): the records that are shown
  void ApplyUpdates() { ApplyUpdates(UpdateKinds(ukModify, ukInsert, ukDelete)); }
  virtual void ApplyUpdates(int kinds);
  void CommitUpdates();  // forgets what was applied
  void CancelUpdates();
  void RevertRecord();
  bool UpdatesPending() const { return FData && FData->GetUpdatesPending(); }
  // Before the records are read anew: posts an edit, and refuses while updates are pending.
  void CheckNothingWaits();
  TUpdateAction GetUpdateResult();  // of the current record
  bool InCacheProcessing() const { return FNewCacheRecBuf != nullptr; }
  // uaDefault lets the updater write the record, uaApplied says that the handler did.
  THandler<void(TMemDataSet&, TUpdateKind, TUpdateAction&)> OnUpdateRecord;
  THandler<void(TMemDataSet&, const EDatabaseError&, TUpdateKind, TUpdateAction&)> OnUpdateError;

  // --- Fields and their columns
  virtual TFieldDesc* GetFieldDesc(const TField& field);  // null when there is none
  TFieldDesc* GetFieldDescByNo(int fieldNo) const {
    return fieldNo > 0 && FData && fieldNo <= FData->Fields().Count() ? FData->Fields()[fieldNo - 1]
                                                                      : nullptr;
  }
  TBlob* GetBlob(const TFieldDesc* desc);  // in the current record; null without one
  TBlob* GetBlob(const String& fieldName) { return GetBlob(FData->FieldByName(fieldName)); }
  TBlob* GetBlob(const TField& field);
  // Stands around what reads or changes large values, which may have to come from a server first.
  template <class F>
  decltype(auto) WithValues(F&& work) {
    try {
      return work();
    } catch (Exception& error) {
      ValueFailed(error);
      throw;
    }
  }
  virtual const TFieldTypeMap& GetFieldTypeMap() const;

  // --- For fields and updaters
  bool GetFieldData(TField& field, void* buffer, uint16_t& length) override;
  void SetFieldData(TField& field, const void* buffer, uint16_t length) override;
  Variant GetLongNumber(TField& field) override;
  size_t GetFieldDataSize(TField& field) override;
  Variant GetStateFieldValue(TDataSetState state, TField& field) override;
  uint8_t* GetActiveRecBuf();  // the record that fields read in the present state; null = none
  uint8_t* GetOldRecBuf();
  uint8_t* GetNewRecBuf() { return FNewCacheRecBuf ? FNewCacheRecBuf : ActiveBuffer(); }
  virtual void Assign(const TPersistent& source) override;

 protected:
  struct TRecordInfo {
    TRecBookmark Bookmark;
    int32_t RecordNo;  // -1 = new
    TUpdateStatus UpdateStatus;
    TBookmarkFlag BookmarkFlag;
    bool HoldsReferences;  // the buffer counts for the complex values in it
  };
  TRecordInfo& InfoOf(uint8_t* buffer) const { return *reinterpret_cast<TRecordInfo*>(buffer + FInfoOffset); }
  const TRecordInfo& InfoOf(const uint8_t* buffer) const {
    return *reinterpret_cast<const TRecordInfo*>(buffer + FInfoOffset);
  }
  // A buffer shares the values of its record in the store. When those go, it holds them itself.
  void AddRefRecBuf(uint8_t* buffer);
  void ReleaseRecBuf(uint8_t* buffer, bool withBlobs);
  void ReleaseAllRecBufs();
  // Whether more than the active buffer shares values of records: they must stay until that has ended.
  bool SharesValues() const { return FInsertPending || FEditPending || FLooksUpInCalculation; }
  // The active buffer takes up what has become of its record in the store, even when a filter would hide it now.
  void TakeStoredRecord(const TItemHeader& item);

  virtual void ValueFailed(Exception&) {}  // may raise it itself, and close the dataset

  virtual TDataSetServiceClass GetDataSetServiceClass() const;
  virtual void DataReopen();

  // --- Field definitions
  virtual bool FieldDefsOutdated();
  virtual void CreateFieldDefs();
  virtual void CreateFieldDef(TFieldDesc& desc);
  virtual int GetFieldDefSize(TFieldType type, int length);
  virtual bool UseFullFieldDefNames() { return false; }  // elements of arrays are named "LIST[0]", not "0"
  virtual String GetFieldDefFullName(const TFieldDef& parent, int index);  // of an element
  virtual TFieldType GetFieldType(TDataTypeCode type) { return GetFieldTypeMap().GetFieldType(type); }
  struct TFieldTypeInfo {
    TFieldType Type;
    int Size, Precision, Scale;
  };
  virtual TFieldTypeInfo GetFieldTypeInfo(TFieldDesc& desc);
  virtual TFieldClass GetFieldClassByDataType(TFieldType type, TDataTypeCode dataType);

  // --- Searching and filtering
  virtual TFieldValue ConvertLocateValues(const Variant& value, TDataTypeCode type, bool parseStrings);
  virtual bool LocateRecord(std::vector<TFieldDesc*> fields, const Variant& values, int options,
                            bool keepPosition);
  virtual void ActivateFilters();
  virtual void DeactivateFilters();
  virtual bool SetLocalMDLinks(TField* changed);  // whether the records must be filtered anew
  virtual bool UpdateLocalMDLinks(TField* changed) { return SetLocalMDLinks(changed); }
  virtual bool IsLocalMasterDetail() { return HasLocalMDFields(); }
  virtual void DoDetailTimer();
  virtual void RefreshDetail();
  virtual String ExtractFieldName(StringView names, size_t& position);
  bool HasLocalMDFields() const { return MasterSource() && !FMasterFields.empty() && !FDetailFields.empty(); }
  bool IsMasterActive() const {
    return MasterSource() && MasterSource()->DataSet() && MasterSource()->DataSet()->Active();
  }
  void SetLocalMDFilter();

  virtual void SetDefaultExpressionValues();
  bool FSettingDefaults = false;  // read-only fields may be written

  // --- Of TDataSet
  uint8_t* AllocRecordBuffer() override;
  void FreeRecordBuffer(uint8_t* buffer) override;
  int GetRecordSize() override { return FData->DataSize(); }
  TGetResult GetRecord(uint8_t* buffer, TGetMode mode) override;
  void GetBookmarkData(const uint8_t* buffer, TBookmark& bookmark) override;
  void SetBookmarkData(uint8_t* buffer, const TBookmark& bookmark) override;
  TBookmarkFlag GetBookmarkFlag(const uint8_t* buffer) override { return InfoOf(buffer).BookmarkFlag; }
  void SetBookmarkFlag(uint8_t* buffer, TBookmarkFlag flag) override { InfoOf(buffer).BookmarkFlag = flag; }
  void InternalFirst() override { FData->SetToBegin(); }
  void InternalLast() override { FData->SetToEnd(); }
  void InternalSetToRecord(uint8_t* buffer) override;
  void InternalGotoBookmark(const TBookmark& bookmark) override;
  void InternalOpen() override;
  void InternalClose() override;
  bool IsCursorOpen() override { return FData && FData->Active(); }
  void InternalInitFieldDefs() override;
  void InternalRefresh() override;
  void InternalInitRecord(uint8_t* buffer) override;
  void InitRecordBuffer(uint8_t* buffer) override;
  void InternalInsert() override;
  void InternalEdit() override;
  void InternalPost() override;
  void InternalCancel() override;
  void InternalDelete() override;
  bool FindRecord(bool restart, bool forward) override;
  void SetFilterText(const String& text) override { ChangeFilter(text, FilterOptions()); }
  void ClearCalcFields(uint8_t* buffer) override;
  void OpenCursor(bool infoOnly) override;
  void CloseCursor() override;
  void DoAfterOpen() override;
  void DoOnNewRecord() override;
  TFieldClass GetFieldClass(TFieldType type) override { return GetFieldClassByDataType(type, 0); }
  TFieldClass GetFieldClass(const TFieldDef& def) override;
  bool AcceptFieldForDef(const TField& field, const TFieldDef& def) override;
  void BeforeDestruction() noexcept override;

 private:
  friend class TDADetailDataLink;
  class CacheBuffers;  // the two buffers, for as long as cached updates are processed
  class Search;

  TMemData* MemData() const { return dynamic_cast<TMemData*>(FData.get()); }
  TFieldDesc* GetCalcFieldDesc(const TField& field);
  void InitBufferLayout();
  void CompleteRecords();
  void PrepareConstraints();
  std::vector<std::pair<TField*, TField*>> LinkedFields();
  void CreateObjectFieldDefs(TObjectType& type, TFieldDef& parent, int& fieldNo);
  void SetObjectFieldTypes(TFields& fields);
  void AddCalcFieldDescs();
  void CalcRecordFields(uint8_t* target, const uint8_t* source);
  void FiltersChanged(bool goFirst);  // the store filters anew
  void ChangeFilter(const String& text, int options);
  bool DoFilterRecord(uint8_t* recBuf);
  bool DoMasterDetailFilter(uint8_t* recBuf);
  void MasterChanged(TField* field);
  void ChangeLinkFields(String& names, const String& value);
  template <class F>
  void DoCachedOperation(void (TDataSet::*endEdit)(), F work);
  template <class F>
  void ProcessCache(F work);
  void PerformHook(bool (TDataSetUpdater::*operation)());
  void DoApplyRecord(TUpdateKind kind, TUpdateAction& action, bool isLast);
  TUpdateAction ApplyOneRecord(TDataSetUpdater& updater, TUpdateKind kind, bool isLast);
  void EndEdit();

  Own<TData> FData;
  Own<TDataSetService> FService;
  TDataSetServiceClass FServiceClass;
  std::vector<std::pair<TFieldDesc*, TField*>> FCalcFieldMap;
  int FInfoOffset = 0, FRecordBufferSize = 0;
  uint8_t* FOldRecBuf = nullptr;     // answers dsOldValue
  uint8_t* FFilterRecBuf = nullptr;  // in dsFilter
  uint8_t* FNewCacheRecBuf = nullptr;
  uint8_t* FOldCacheRecBuf = nullptr;
  String FIndexFieldNames;

  Made<TDADetailDataLink> FDetailLink{*this};
  std::vector<TLocalMDLink> FLocalMDLinks;
  String FMasterFields, FDetailFields;
  int FDetailDelay = 0;
  Own<TCRTimer> FDetailTimer;

  int FUpdateRecordTypes = UpdateKinds(usUnmodified, usModified, usInserted);
  bool FCachedUpdates = false, FLocalUpdate = false, FSparseArrays = false;
  bool FInsertPending = false;         // the active buffer holds the values of a new record
  bool FEditPending = false;           // it holds those of its record, but for the blobs
  int FLookups = 0;                    // under way, one within another
  bool FLooksUpInCalculation = false;  // which reads a buffer that is not the active one
};

}  // namespace tervak
