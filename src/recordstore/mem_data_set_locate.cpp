// TMemDataSet: finding records by their values.
#include <algorithm>
#include <cmath>

#include "tervak/common/memory.h"
#include "tervak/recordstore/mem_data_set.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- The values searched for

namespace {

TFieldValue KeyOf(const void* data, size_t size, size_t length, TDataTypeCode type) {
  TFieldValue key;
  key.Buffer.resize(size + 2);  // a NUL of either width behind text
  CopyBuffer(data, key.Buffer.data(), static_cast<ptrdiff_t>(size));
  key.Data = key.Buffer.data();
  key.Len = static_cast<uint16_t>(length);
  key.DataType = type;
  return key;
}

template <class T>
TFieldValue NumberKey(const T& value, TDataTypeCode type) {
  return KeyOf(&value, sizeof(T), 0, type);
}

TFieldValue NullKey(TDataTypeCode type) {
  TFieldValue key;
  key.DataType = type;
  key.IsNull = true;
  return key;
}

// Raises for what is no whole number: no record can have it.
int64_t WholeKey(const Variant& value) {
  if (value.IsStr()) return StrToInt64(value.ToString());
  const int64_t number = value.ToInt64();
  if (Variant(number) != value)
    throw EConvertError(Format(u"''%s'' is not a valid integer value", value.ToString()));
  return number;
}

template <class T>
T Narrow(const Variant& value) {
  const int64_t number = WholeKey(value);
  if (number < int64_t{std::numeric_limits<T>::min()} || number > int64_t{std::numeric_limits<T>::max()})
    throw EConvertError(Format(u"'%s' is out of range", value.ToString()));
  return static_cast<T>(number);
}

bool IsByteText(TDataTypeCode type) {
  switch (type) {
    case dtString:
    case dtExtString:
    case dtBoolean:
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes:
    case dtBlob:
    case dtMemo:
    case dtGuid:
      return true;
    default:
      return false;
  }
}

}  // namespace

// The key in the form in which the store compares values. Texts for other types are parsed, or else compared
// as texts.
TFieldValue TMemDataSet::ConvertLocateValues(const Variant& value, TDataTypeCode type, bool parseStrings) {
  if (value.IsClear()) return NullKey(type);
  if (value.Type() == varByteArray && FData->RecordSetClass().IsBlobDataType(type))
    return KeyOf(nullptr, 0, 0, type);  // the search compares the value itself
  if (value.IsStr() && !parseStrings && !IsByteText(type)) type = dtWideString;
  switch (type) {
    case dtString:
    case dtExtString:
    case dtBlob:
    case dtMemo:
    case dtVariant:
    case dtGuid: {
      const AnsiString text = value.Type() == varByteArray
                                  ? AnsiString(value.ByteArray().begin(), value.ByteArray().end())
                                  : value.ToAnsi();
      const bool inRecord = type == dtString || type == dtExtString;
      if (text.empty() && inRecord && (FData->SetEmptyStrToNull || FData->EmptyStrIsNull))
        return NullKey(dtString);
      return KeyOf(text.data(), text.size(), text.size(), dtString);
    }
    case dtWideString:
    case dtExtWideString:
    case dtWideMemo: {
      const String text = value.ToString();
      if (text.empty() && type != dtWideMemo && (FData->SetEmptyStrToNull || FData->EmptyStrIsNull))
        return NullKey(dtWideString);
      return KeyOf(text.data(), text.size() * 2, text.size(), dtWideString);
    }
    case dtInt8:
    case dtInt16:
    case dtInt32:
    case dtUInt8:
    case dtUInt16:
      return NumberKey(Narrow<int32_t>(value), dtInt32);
    case dtInt64:
      return NumberKey(WholeKey(value), type);
    case dtUInt32:
      return NumberKey(Narrow<uint32_t>(value), type);
    case dtUInt64:
      return NumberKey(value.ToUInt64(), type);
    case dtSingle:
      return NumberKey(static_cast<float>(value.ToDouble()), type);
    case dtFloat:
    case dtCurrency:
    case dtExtended:
      return NumberKey(value.ToDouble(), type);
    case dtBCD:
      return NumberKey(value.ToCurrency(), type);
    case dtFMTBCD:
      return NumberKey(value.ToBcd(), type);
    case dtDate:
      return NumberKey(value.IsStr() ? StrToDate(value.ToString()) : value.ToDate(), dtFloat);
    case dtTime:
      return NumberKey(value.IsStr() ? StrToTime(value.ToString()) : value.ToDate(), dtFloat);
    case dtDateTime:
      return NumberKey(value.ToDate(), dtFloat);
    case dtSQLTimeStamp:
      return NumberKey(value.ToSQLTimeStamp(), type);
    case dtSQLTimeStampOffset:
      return NumberKey(value.ToSQLTimeStampOffset(), type);
    case dtBoolean:
      return NumberKey(int16_t{value.ToBoolean()}, type);
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes: {
      const Bytes bytes = value.IsStr() ? FromHex(value.ToAnsi()) : value.ToBytes();
      return KeyOf(bytes.data(), bytes.size(), bytes.size(), dtBytes);
    }
    default:
      throw EConvertError(u"Cannot convert type");
  }
}

namespace {

// What a search looks for. The leading sort columns among the fields come first: they can be searched by
// halving.
class TSearchKeys {
 public:
  TSearchKeys(TData& data, std::vector<TFieldDesc*> fields, const Variant& values, int options)
      : FData(data),
        FFields(std::move(fields)),
        FValues(FFields.size(), Variant::Null()),
        FOptions(static_cast<TValueCompareOptions>((options & loCaseInsensitive ? vcCaseInsensitive : 0) |
                                                   (options & loPartialKey ? vcPartialKey : 0) |
                                                   (options & loPartialCompare ? vcContains : 0))) {
    if (values.Type() == varVariantArray || values.Type() == varVariantArrayRef) {
      const Variant::Array& items = values.Items();
      std::copy_n(items.begin(), std::min(items.size(), FFields.size()), FValues.begin());
    } else {
      FValues[0] = values;
    }
  }

  void MoveSortColumnsFirst(const TMemData& data, bool caseInsensitive) {
    for (int i = 0; i < data.GetIndexFieldCount() && FSortColumns.size() < FFields.size(); ++i) {
      const TSortColumn& column = data.GetIndexField(i);
      if ((column.SortType == stCaseInsensitive) != caseInsensitive) return;
      if (column.FieldDesc->GetMapDataType() != column.FieldDesc->DataType())
        return;  // sorted as it is stored
      const size_t next = FSortColumns.size();
      const auto found =
          std::find(FFields.begin() + static_cast<ptrdiff_t>(next), FFields.end(), column.FieldDesc);
      if (found == FFields.end()) return;
      std::swap(FValues[next], FValues[static_cast<size_t>(found - FFields.begin())]);
      std::swap(FFields[next], *found);
      FSortColumns.push_back(&column);
    }
  }

  // By ConvertLocateValues. False when no record can have these values.
  template <class F>
  bool Convert(F&& keyOf) {
    try {
      ConvertAll(keyOf);
    } catch (const EConvertError&) {
      FSortColumns.clear();  // texts that are no values of their fields are compared as texts
      try {
        ConvertAll(keyOf);
      } catch (const EConvertError&) {
        return false;
      }
    }
    return true;
  }

  bool Sorted() const { return !FSortColumns.empty(); }
  bool Calculated() const {
    return std::ranges::any_of(FFields, [](auto* field) { return field->FieldDescKind == fdkCalculated; });
  }

  // The keys with a record, by the sort order.
  int CompareSorted(uint8_t* record) const {
    for (size_t i = 0; i < FSortColumns.size(); ++i) {
      const TSortColumn& column = *FSortColumns[i];
      const bool nullA = FKeys[i].IsNull, nullB = FData.GetNull(FFields[i], record);
      const int order = nullA || nullB
                            ? nullB - nullA
                            : CompareValue(i, record, FData.GetSortOptions(column.SortType), false);
      if (order != 0) return column.DescendingOrder ? -order : order;
    }
    return 0;
  }

  // The first of the records `low` to `high`, or the last one, that has the keys of the sort columns; 0 = none.
  // at(number) gives a record.
  template <class At>
  size_t FindSorted(size_t low, size_t high, bool last, At at) const {
    const size_t first = low, end = high + 1;
    for (high = end; low < high;) {  // to the first record that is not before the keys, or is behind them
      const size_t middle = low + (high - low) / 2;
      const int order = CompareSorted(at(middle));
      if (order > 0 || (order == 0 && last))
        low = middle + 1;
      else
        high = middle;
    }
    if (last) --low;
    return low >= first && low < end && CompareSorted(at(low)) == 0 ? low : 0;
  }

  // 0 = matches; below 0 the first key that differs sorts before the record's value.
  int Compare(uint8_t* record) const {
    for (size_t i = 0; i < FFields.size(); ++i) {
      const bool null = FData.GetNull(FFields[i], record);
      if (FKeys[i].IsNull != null) return 1;
      const int order = null ? 0 : CompareValue(i, record, FOptions, true);
      if (order != 0) return order;
    }
    return 0;
  }

 private:
  int CompareValue(size_t i, uint8_t* record, TValueCompareOptions options, bool useMapped) const {
    if (FFields[i]->IsBlob() && FValues[i].Type() == varByteArray) {
      const Variant value = FData.GetFieldAsVariant(FFields[i], record);
      if (value.Type() != varByteArray) return 1;
      return CompareByteStrings(FValues[i].ByteArray(), value.ByteArray(), options);
    }
    const int order = FData.CompareFieldValue(FKeys[i], FFields[i], record, options, useMapped);
    if (FKeys[i].DataType != dtFloat || (order != 0 && !LooksAlike(i, record))) return order;
    return FData.CompareDigits(FValues[i], FFields[i], record);
  }

  // The text of a double may be that of several.
  bool LooksAlike(size_t i, uint8_t* record) const {
    if (!FValues[i].IsStr() || FFields[i]->DataType() != dtFloat) return false;
    const double key = Marshal::Read<double>(FKeys[i].Data);
    const double value = FData.GetFieldAsVariant(FFields[i], record).ToDouble();
    if (std::abs(key - value) > std::abs(key) * 1e-14) return false;  // most records
    return FloatToStr(key) == FloatToStr(value);
  }

  template <class F>
  void ConvertAll(F& keyOf) {
    FKeys.clear();
    for (size_t i = 0; i < FFields.size(); ++i)
      FKeys.push_back(keyOf(FValues[i], FFields[i]->GetMapDataType(), i < FSortColumns.size()));
  }

  TData& FData;
  std::vector<TFieldDesc*> FFields;
  std::vector<Variant> FValues;
  std::vector<TFieldValue> FKeys;                // the values in the forms of their fields
  std::vector<const TSortColumn*> FSortColumns;  // of the first fields
  const TValueCompareOptions FOptions;
};

}  // namespace

// --- The search

// Puts the store's cursor back, unless the search ends on the record that was found.
class TMemDataSet::Search {
 public:
  explicit Search(TMemDataSet& dataSet) : FDataSet(dataSet) { dataSet.FData->GetBookmark(FStart); }
  ~Search() {
    TData& data = *FDataSet.FData;
    Quietly([&] {
      if (!Stay && !(data.GetBOF() && data.GetEOF())) data.SetToBookmark(&FStart);
    });
  }
  Search(const Search&) = delete;
  Search& operator=(const Search&) = delete;
  bool Stay = false;

 private:
  TMemDataSet& FDataSet;
  TRecBookmark FStart;
};

bool TMemDataSet::LocateRecord(std::vector<TFieldDesc*> fields, const Variant& values, int options,
                               bool keepPosition) {
  if (fields.empty()) return false;
  CheckBrowseMode();
  UpdateCursorPos();
  CursorPosChanged();

  const bool up = options & loUp, next = options & loNext, nearest = options & loNearest;
  uint8_t* const record = SpareBuffer();
  ReleaseRecBuf(record, true);

  TSearchKeys keys(*FData, std::move(fields), values, options);
  TMemData* const mem = MemData();
  if (mem && !(options & (loPartialKey | loNearest | loPartialCompare)))
    keys.MoveSortColumnsFirst(*mem, options & loCaseInsensitive);
  const auto keyOf = [this](const Variant& value, TDataTypeCode type, bool parseStrings) {
    return ConvertLocateValues(value, type, parseStrings);
  };
  if (!keys.Convert(keyOf)) return false;
  const bool calculated = keys.Calculated();

  bool found = false;
  const StillOpen open(*this);  // the search may fetch, with handlers around it
  {
    Search search(*this);
    bool scan = true, standing = false;  // standing: the first record to look at is the current one
    if (keys.Sorted()) {
      const auto at = [&](size_t recNo) {
        uint8_t* rec = mem->ShownRecord(recNo)->Record();
        if (!calculated) return rec;
        std::copy_n(rec, FData->DataSize(), record);
        GetCalcFields(record);
        return record;
      };
      const size_t current = static_cast<size_t>(std::max(FData->GetRecordNo(), 0));
      const size_t count = mem->CountShownRecords();
      const size_t low = next && !up ? current + 1 : 1;
      const size_t high = up && current > 0 ? std::min(count, current - 1) : count;
      const size_t recNo = keys.FindSorted(low, high, up, at);
      standing = recNo != 0;
      scan = standing;
      if (standing) FData->SetRecordNo(static_cast<int>(recNo));
    } else if (!next && !up) {
      FData->SetToBegin();
    }
    while (scan) {
      if (standing)
        FData->GetRecord(record);
      else if (up)
        FData->GetPriorRecord(record);
      else
        FData->GetNextRecord(record);
      standing = false;
      if (up ? FData->GetBOF() : FData->GetEOF()) {
        found = nearest;
        break;
      }
      if (calculated) GetCalcFields(record);
      const int order = keys.Compare(record);
      found = order == 0 || (nearest && order < 0);
      scan = !found && (!keys.Sorted() || keys.CompareSorted(record) == 0);
    }
    search.Stay = found && !keepPosition;
  }
  open.Check();
  return found;
}

namespace {

std::vector<TFieldDesc*> DescsOf(TData& data, const String& names) {
  std::vector<TFieldDesc*> descs;
  for (size_t position = 0; position < names.size();)
    descs.push_back(data.FieldByName(ExtractFieldName(names, position)));
  return descs;
}

}  // namespace

bool TMemDataSet::Locate(const String& keyFields, const Variant& keyValues, int options) {
  DoBeforeScroll();
  CheckActive();
  if (!LocateRecord(DescsOf(*FData, keyFields), keyValues, options & (loCaseInsensitive | loPartialKey),
                    false))
    return false;
  Resync(true);
  DoAfterScroll();
  return true;
}

bool TMemDataSet::Locate(const std::vector<TField*>& keyFields, const Variant& keyValues, int options) {
  DoBeforeScroll();
  CheckActive();
  std::vector<TFieldDesc*> descs;
  for (TField* field : keyFields)
    if (field) descs.push_back(GetFieldDesc(*field));
  if (!LocateRecord(std::move(descs), keyValues, options & (loCaseInsensitive | loPartialKey), false))
    return false;
  Resync(true);
  DoAfterScroll();
  return true;
}

Variant TMemDataSet::Lookup(const String& keyFields, const Variant& keyValues, const String& resultFields) {
  constexpr int kMostNested = 50;
  CheckActive();
  CheckBiDirectional();
  if (State() == dsFilter || FLookups >= kMostNested) DatabaseError(u"A lookup leads back to itself", this);
  const InUse use(*this);
  const ScopedValue nested(FLookups, FLookups + 1);
  const ScopedValue keeps(FLooksUpInCalculation, FLooksUpInCalculation || IsCalculating());

  TSearchKeys keys(*FData, DescsOf(*FData, keyFields), keyValues, 0);
  TMemData& data = *MemData();
  const bool calculated = keys.Calculated();
  if (!calculated && !Filtered()) keys.MoveSortColumnsFirst(data, false);
  const auto keyOf = [this](const Variant& value, TDataTypeCode type, bool parseStrings) {
    return ConvertLocateValues(value, type, parseStrings);
  };
  if (!keys.Convert(keyOf)) return Variant::Null();
  const std::vector<TField*> results = Fields().List(resultFields);
  const bool calculates = !CacheCalcFields && std::ranges::any_of(results, [](auto* field) {
    return field->FieldKind != fkData;
  });

  Variant result = Variant::Null();
  Bytes buffer(calculated || calculates ? static_cast<size_t>(FRecordBufferSize) : 0);
  const auto calculate = [&](uint8_t* record) {
    std::copy_n(record, FData->DataSize(), buffer.data());
    GetCalcFields(buffer.data());
    return buffer.data();
  };
  const auto take = [&](TItemHeader& item) {
    if (keys.Compare(calculated ? calculate(item.Record()) : item.Record()) != 0) return false;
    if (data.IsFilteredOut(&item)) return false;
    result = ReadRecord(calculates ? calculate(item.Record()) : item.Record(), resultFields);
    return true;
  };
  if (keys.Sorted()) {
    const auto at = [&](size_t recNo) { return data.ShownRecord(recNo)->Record(); };
    for (size_t i = keys.FindSorted(1, data.CountShownRecords(), false, at);
         i > 0 && i <= data.CountShownRecords() && keys.CompareSorted(at(i)) == 0 &&
         !take(*data.ShownRecord(i));
         ++i) {
    }
  } else {
    data.VisitRecords(take);
  }
  return result;
}

bool TMemDataSet::FindRecord(bool restart, bool forward) {
  CheckBrowseMode();
  DoBeforeScroll();
  SetFound(false);
  UpdateCursorPos();
  CursorPosChanged();
  // The filters govern the search even while the dataset shows all records.
  const bool install = !Filtered();
  TMemData* const mem = MemData();
  const int fetched = mem ? mem->FetchedRows() : 0;
  const auto finish = [&] {
    FData->EndFindRecord();
    if (install) DeactivateFilters();
    if (mem && mem->FetchedRows() != fetched) mem->FilterUpdated();  // counts the new ones without the search
  };
  if (install) ActivateFilters();
  FData->BeginFindRecord();
  try {
    if (forward) {
      if (restart) FData->SetToBegin();
      FData->GetNextRecord(nullptr);
    } else {
      if (restart) FData->SetToEnd();
      FData->GetPriorRecord(nullptr);
    }
  } catch (...) {
    finish();
    throw;
  }
  const bool found = !FData->GetBOF() && !FData->GetEOF();
  finish();
  if (found) {
    Resync(true);
    SetFound(true);
    DoAfterScroll();
  }
  return Found();
}

}  // namespace tervak
