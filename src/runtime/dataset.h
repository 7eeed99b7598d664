// TDataSet: records with a cursor, fields and an edit state, over a store that a descendant supplies.
//
// The dataset keeps a copy of one record, the active buffer; a second buffer, the spare one, receives the
// next record and then changes places with it. The store has a cursor of its own. It may stand elsewhere
// after a search or a filter: CursorPosChanged says so, and UpdateCursorPos brings it back.
#pragma once

#include <climits>

#include "tervak/runtime/data_link.h"
#include "tervak/runtime/field_defs.h"
#include "tervak/runtime/fields.h"
#include "tervak/runtime/update_status.h"

namespace tervak {

enum TDataSetState : uint8_t {
  dsInactive,
  dsBrowse,
  dsEdit,
  dsInsert,
  dsSetKey,
  dsCalcFields,  // from here on states for a while, in which fields read another record
  dsFilter,
  dsNewValue,
  dsOldValue,
  dsCurValue,
  dsBlockRead,
  dsInternalCalc,
  dsOpening
};

enum TGetMode : uint8_t { gmCurrent, gmNext, gmPrior };
enum TGetResult : uint8_t { grOK, grBOF, grEOF, grError };
enum TBookmarkFlag : uint8_t { bfCurrent, bfBOF, bfEOF, bfInserted };
enum TBlobStreamMode : uint8_t { bmRead, bmWrite, bmReadWrite };
enum TDataAction : uint8_t { daFail, daAbort, daRetry };

enum TLocateOption : uint8_t { loCaseInsensitive = 1, loPartialKey = 2 };        // flags
enum TFilterOption : uint8_t { foCaseInsensitive = 1, foNoPartialCompare = 2 };  // flags

using TBookmark = Bytes;  // empty = none

struct TCheckConstraint {
  String CustomConstraint;  // a condition over the fields
  String ErrorMessage;
};

[[noreturn]] void DatabaseError(const String& message,
                                const TComponent* component = nullptr);  // "Name: message"
String ExtractFieldName(StringView names, size_t& position);  // the next of a list separated by ";"; from 0

class TDataSet : public TComponent {
 public:
  explicit TDataSet(TComponent* owner = nullptr) : TComponent(owner), FieldDefs(this), FFields(this) {}

  // --- Open and closed. Closing drops an edit that was not posted.
  bool Active() const { return FState != dsInactive && FState != dsOpening; }
  virtual void SetActive(bool value);
  // On an open dataset Open does nothing: new values of parameters need Close first. The fields are made anew,
  // so a TField& kept from before dangles.
  void Open() { SetActive(true); }
  void Close() { SetActive(false); }  // an edit that was not posted is lost
  TDataSetState State() const { return FState; }

  // --- Moving. Each first ends an edit: posts a modified record, cancels an unmodified one.
  bool Bof() const { return FBof; }  // First was called, or Prior found no record
  bool Eof() const { return FEof; }  // Next found no record, or there is none at all
  bool IsEmpty() const { return !FHasRecord; }
  void First();
  void Last();
  void Next() { MoveBy(1); }
  void Prior() { MoveBy(-1); }
  int MoveBy(int distance);                    // returns how far it went
  virtual int GetRecordCount() { return -1; }  // of those that were fetched
  virtual int GetRecNo() { return -1; }        // from 1; 0 = no record
  virtual void SetRecNo(int) {}
  virtual bool IsSequenced() { return true; }
  bool FindFirst() { return FindRecord(true, true); }
  bool FindLast() { return FindRecord(true, false); }
  bool FindNext() { return FindRecord(false, true); }
  bool FindPrior() { return FindRecord(false, false); }
  bool Found() const { return FFound; }
  // Names separated by ";" take an array of values.
  virtual bool Locate(const String& keyFields, const Variant& keyValues, int options = 0);
  virtual Variant Lookup(const String& keyFields, const Variant& keyValues, const String& resultFields);

  TBookmark GetBookmark();  // empty without a record
  void GotoBookmark(const TBookmark& bookmark);
  virtual bool BookmarkValid(const TBookmark&) { return false; }
  virtual int CompareBookmarks(const TBookmark&, const TBookmark&) { return 0; }  // -1, 0, 1: their order

  // --- Fields
  TFields& Fields() { return FFields; }
  TField* FindField(StringView name) const { return FFields.FindField(name); }
  TField& FieldByName(StringView name) const { return FFields.FieldByName(name); }
  Variant FieldValues(const String& names);  // of several names an array
  // The fields were made from the definitions at open and go at close; else the user added them.
  bool DefaultFields() const { return FDefaultFields; }
  TFieldDefs FieldDefs;

  // --- Editing
  bool CanModify() { return GetCanModify(); }
  bool Modified() const { return FModified; }
  void SetModified(bool value) { FModified = value; }
  void Edit();  // on an empty dataset Insert
  void Insert() { BeginNewRecord(false); }
  void Append() { BeginNewRecord(true); }
  virtual void Post();
  virtual void Cancel();
  void Delete();
  void Refresh();
  virtual TUpdateStatus UpdateStatus() { return usUnmodified; }
  virtual std::unique_ptr<TStream> CreateBlobStream(TField& field, TBlobStreamMode mode) = 0;

  virtual void CheckActive();    // "Cannot perform this operation on a closed dataset"
  virtual void CheckInactive();  // "Cannot perform this operation on an open dataset"
  void CheckBrowseMode();        // ends an edit

  // --- Filter
  const String& Filter() const { return FFilter; }
  void SetFilter(const String& text) { SetFilterText(text); }
  bool Filtered() const { return FFiltered; }
  virtual void SetFiltered(bool value) { FFiltered = value; }
  int FilterOptions() const { return FFilterOptions; }  // TFilterOption
  virtual void SetFilterOptions(int options) { FFilterOptions = options; }
  using TFilterRecordEvent = THandler<void(TDataSet&, bool& accept)>;
  const TFilterRecordEvent& OnFilterRecord() const { return FOnFilterRecord; }
  virtual void SetOnFilterRecord(TFilterRecordEvent event) { FOnFilterRecord = std::move(event); }

  // --- Those who follow
  void DisableControls() { ++FDisableCount; }  // nobody is told of changes
  void EnableControls();                       // the last of several tells of a change; more do nothing
  bool ControlsDisabled() const { return FDisableCount > 0; }
  virtual TDataSource* GetDataSource() { return nullptr; }  // the master
  bool IsLinkedTo(TDataSource* source);                     // this dataset is a master of the source's
  virtual void GetDetailLinkFields(std::vector<TField*>& master, std::vector<TField*>& detail);
  virtual void DataEvent(TDataEvent event, TField* field = nullptr);
  // Reads on without scroll events; detail datasets still follow. 0 ends it.
  int BlockReadSize() const { return FBlockReadSize; }
  virtual void SetBlockReadSize(int size);

  // --- Settings
  std::vector<TCheckConstraint> Constraints;
  bool ObjectView =
      false;  // object columns have fields with attributes, instead of a field for each attribute

  using TNotifyEvent = THandler<void(TDataSet&)>;
  using TErrorEvent = THandler<void(TDataSet&, const EDatabaseError&, TDataAction&)>;
  TNotifyEvent BeforeOpen, AfterOpen, BeforeClose, AfterClose, BeforeInsert, AfterInsert, BeforeEdit,
      AfterEdit, BeforePost, AfterPost, BeforeCancel, AfterCancel, BeforeDelete, AfterDelete, BeforeScroll,
      AfterScroll, BeforeRefresh, AfterRefresh, OnNewRecord, OnCalcFields;
  TErrorEvent OnPostError, OnEditError, OnDeleteError;

  // --- For fields
  // False for a null. Buffer null only asks. The forms stand in fields.h.
  virtual bool GetFieldData(TField& field, void* buffer, uint16_t& length) = 0;
  virtual void SetFieldData(TField& field, const void* buffer, uint16_t length) = 0;  // null clears
  // The decimal, or its text, that an ftFloat field's present value was rounded from; empty: it was not. Asked
  // for when GetFieldData gave the length of a TLongNumber.
  virtual Variant GetLongNumber(TField&) { return {}; }
  virtual size_t GetFieldDataSize(TField& field);  // bytes of a value's form, terminator included
  virtual Variant GetStateFieldValue(TDataSetState state, TField& field);
  virtual void SetStateFieldValue(TDataSetState state, TField& field, const Variant& value);

 protected:
  // --- The store, as descendants supply it
  virtual uint8_t* AllocRecordBuffer() = 0;
  virtual void FreeRecordBuffer(uint8_t* buffer) = 0;
  virtual int GetRecordSize() = 0;
  // Fills the buffer; the store's cursor then stands exactly there.
  virtual TGetResult GetRecord(uint8_t* buffer, TGetMode mode) = 0;
  virtual void GetBookmarkData(const uint8_t* buffer, TBookmark& bookmark) = 0;
  virtual void SetBookmarkData(uint8_t* buffer, const TBookmark& bookmark) = 0;
  virtual TBookmarkFlag GetBookmarkFlag(const uint8_t* buffer) = 0;
  virtual void SetBookmarkFlag(uint8_t* buffer, TBookmarkFlag flag) = 0;
  virtual void InternalFirst() = 0;  // in front of the first record
  virtual void InternalLast() = 0;   // behind the last one
  virtual void InternalSetToRecord(uint8_t* buffer) = 0;
  virtual void InternalGotoBookmark(const TBookmark& bookmark) = 0;
  virtual void InternalOpen() = 0;  // a failure leads to InternalClose
  virtual void InternalClose() = 0;
  virtual bool IsCursorOpen() = 0;
  virtual void InternalInitFieldDefs() = 0;
  virtual void InternalRefresh() {}
  virtual void InternalInitRecord(uint8_t* buffer) = 0;  // all fields null
  virtual void InitRecordBuffer(uint8_t* buffer);
  virtual void InternalInsert() {}
  virtual void InternalEdit() {}
  virtual void InternalPost();  // the base's: every required field must have a value
  virtual void InternalCancel() {}
  virtual void InternalDelete() = 0;
  virtual bool GetCanModify() { return true; }
  virtual bool FindRecord(bool /*restart*/, bool /*forward*/) { return false; }
  virtual void SetFilterText(const String& text) { FFilter = text; }
  virtual void ClearCalcFields(uint8_t*) {}

  // --- Opening and closing
  virtual void OpenCursor(bool infoOnly);  // infoOnly: only the field definitions
  virtual void CloseCursor();
  virtual void DoAfterOpen() { Fire(AfterOpen); }
  virtual TFieldClass GetFieldClass(TFieldType type) { return DefaultFieldClass(type); }
  virtual TFieldClass GetFieldClass(const TFieldDef& def) { return GetFieldClass(def.DataType); }
  virtual bool AcceptFieldForDef(const TField& field,
                                 const TFieldDef& def);  // may a user's field show the column
  void DetectDefaultFields() { FDefaultFields = FFields.Count() == 0 || FFieldsCreated; }
  void CreateFields();   // from the definitions
  void DestroyFields();  // those made at open
  void BindFields(bool bind);
  void CheckBiDirectional();
  // Moving only forwards: Prior and Last raise, First opens the dataset anew.
  void SetUniDirectional(bool value) { FUniDirectional = value; }

  // --- The current record
  bool HasRecord() const { return FHasRecord; }
  uint8_t* ActiveBuffer() const { return FActiveBuffer; }
  uint8_t* SpareBuffer() const { return FSpareBuffer; }
  uint8_t* CalcBuffer() const { return FCalcBuffer; }  // in dsCalcFields
  virtual bool GetNextRecord();                        // moves to it; false leaves the active buffer
  virtual bool GetPriorRecord();
  void ClearBuffers();                              // no record is active
  void CursorPosChanged() { FCursorHere = false; }  // the store's cursor went elsewhere
  void UpdateCursorPos();                           // puts it on the active record
  // Takes up the record on which the store's cursor stands, else the next or prior one. `exact` raises
  // "Record not found" instead.
  void Resync(bool exact = false);
  Variant ReadRecord(uint8_t* buffer, const String& names);  // FieldValues of another record, as they are
  void GetCalcFields(uint8_t* buffer);                       // computes calculated and lookup fields in it
  bool HasCalcFields() const { return FHasCalcFields; }

  // For operations in whose middle handlers run: one of them may close the dataset, and even open it anew.
  class StillOpen {
   public:
    explicit StillOpen(const TDataSet& dataSet) : FDataSet(dataSet), FClosings(dataSet.FClosings) {}
    explicit operator bool() const { return FDataSet.FClosings == FClosings; }
    void Check() const;  // "Cannot perform this operation on a closed dataset"

   private:
    const TDataSet& FDataSet;
    unsigned FClosings;
  };

  // --- State
  bool IsCalculating() const { return FState == dsCalcFields; }  // so it can neither move nor close
  void SetState(TDataSetState state);                            // tells those who follow
  void SetFound(bool value) { FFound = value; }
  class TempState {  // fields read another record meanwhile; nobody is told of changes
   public:
    TempState(TDataSet& dataSet, TDataSetState state)
        : FDataSet(dataSet), FState(state), FSaved(dataSet.FState) {
      dataSet.FState = state;
      ++dataSet.FDisableCount;
    }
    ~TempState() {
      if (FDataSet.FState == FState) FDataSet.FState = FSaved;  // else a handler has closed it
      --FDataSet.FDisableCount;
    }
    TempState(const TempState&) = delete;
    TempState& operator=(const TempState&) = delete;

   private:
    TDataSet& FDataSet;
    const TDataSetState FState, FSaved;
  };

  virtual void DoBeforeScroll();
  virtual void DoAfterScroll() { Fire(AfterScroll); }
  virtual void DoOnNewRecord() { FireBefore(OnNewRecord); }
  virtual void DoOnCalcFields() { FireBefore(OnCalcFields); }
  virtual void DoBeforeRefresh() { FireBefore(BeforeRefresh); }
  virtual void DoAfterRefresh() { Fire(AfterRefresh); }
  virtual void InternalHandleException();  // of an event whose error must not pass; inside a catch
  void Fire(const TNotifyEvent& event) {
    if (event && !Destroying()) event(*this);
  }
  // An event with an operation behind it, which ends with an error when the handler closed the dataset.
  void FireBefore(const TNotifyEvent& event) {
    const StillOpen open(*this);
    Fire(event);
    open.Check();
  }
  void FreedInUse() noexcept override;

  void BeforeDestruction() noexcept override;

 private:
  friend class TDataSource;
  friend class TFieldDefs;
  void CheckNotCalculating() const;
  void CheckCanModify();
  void BeginNewRecord(bool append);
  void ActivateSpare();
  bool ReadNeighbour(TGetMode mode);
  void CreateField(TFields& list, const TFieldDef& def, bool fullName);
  void BindField(TField& field, bool bind);
  void AttemptOn(void (TDataSet::*operation)(), const TErrorEvent& onError);

  TFields FFields;
  std::vector<TDataSource*> FDataSources;
  uint8_t* FActiveBuffer = nullptr;
  uint8_t* FSpareBuffer = nullptr;
  uint8_t* FCalcBuffer = nullptr;
  String FFilter;
  TFilterRecordEvent FOnFilterRecord;
  int FFilterOptions = 0;
  int FDisableCount = 0;
  int FBlockReadSize = 0;
  unsigned FClosings = 0;                   // how often it was closed
  std::vector<Own<TField>> FRetiredFields;  // closed by a handler that one of them may have called
  TDataSetState FState = dsInactive;
  bool FFiltered = false, FFound = false, FModified = false;
  bool FSwitching = false;  // between BeforeOpen or BeforeClose and the new state
  bool FBof = true, FEof = true;
  bool FHasRecord = false;      // the active buffer holds one
  bool FCursorHere = false;     // the store's cursor stands on it
  bool FFieldsCreated = false;  // by CreateFields
  bool FDefaultFields = false, FHasCalcFields = false, FUniDirectional = false;
};

}  // namespace tervak
