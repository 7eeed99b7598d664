// The local order of the records. Sorting links the items anew and moves no record.
#include <algorithm>
#include <limits>

#include "tervak/recordstore/bool_parser.h"
#include "tervak/recordstore/mem_data.h"

namespace tervak {

namespace {

// A stable merge sort that stays within its memory whatever `compare` answers: collations and tolerances
// need not give a strict order.
template <class Compare>
void MergeSort(std::vector<TItemHeader*>& items, Compare compare) {
  std::vector<TItemHeader*> merged(items.size());
  for (size_t width = 1; width < items.size(); width *= 2) {
    for (size_t start = 0; start < items.size(); start += 2 * width) {
      const size_t middle = std::min(start + width, items.size()),
                   end = std::min(start + 2 * width, items.size());
      size_t left = start, right = middle, out = start;
      if (middle == end || compare(items[middle - 1], items[middle]) <= 0) {
        std::copy(items.data() + start, items.data() + end, merged.data() + start);
        continue;
      }
      while (left < middle && right < end)
        merged[out++] = compare(items[right], items[left]) < 0 ? items[right++] : items[left++];
      std::copy(items.data() + left, items.data() + middle, merged.data() + out);
      std::copy(items.data() + right, items.data() + end, merged.data() + out + (middle - left));
    }
    items.swap(merged);
  }
}

[[noreturn]] void InvalidFormat() { throw Exception(u"Invalid IndexFieldNames format!"); }

}  // namespace

void TMemData::SetIndexFieldNames(const String& value) {
  if (value == FIndexFieldNames) return;
  String old = std::exchange(FIndexFieldNames, value);
  if (!FActive && !FPrepared) return;
  try {
    ParseIndexFieldNames();
  } catch (...) {  // the records keep their order
    FIndexFieldNames = std::move(old);
    ParseIndexFieldNames();
    throw;
  }
  if (FActive) SortItems();
}

void TMemData::InitSortColumn(TSortColumn& column) {
  column.DescendingOrder = false;
  column.SortType = stCaseSensitive;
}

void TMemData::ClearIndexFields() {
  for (Bytes& buffer : FSortRecBufs) Bytes().swap(buffer);
  FIndexFields.clear();
}

uint8_t* TMemData::SortRecBuf(int index) {
  Bytes& buffer = FSortRecBufs[index];
  if (buffer.empty()) buffer.resize(static_cast<size_t>(FDataSize + FCalcDataSize));
  return buffer.data();
}

void TMemData::ParseIndexFieldNames() {
  ClearIndexFields();
  if (FIndexFieldNames.empty()) return;
  CheckIndexFields();
  TBoolParser parser(FIndexFieldNames);
  parser.QuotedString = true;
  String lexem;
  const auto atSeparator = [&](int code) {
    if (code == lcSymbol && lexem != u";" && lexem != u",") InvalidFormat();
    return code == lcSymbol || code == lcEnd;
  };
  for (int code; (code = parser.GetNext(lexem)) != lcEnd;) {
    if (atSeparator(code)) continue;
    String name;
    if (code == lxbLeftSqBracket)
      name = parser.ReadBracketedName();
    else if (code == lcIdent || code == lcNumber || code == lcString)
      name = lexem;
    else
      InvalidFormat();

    TSortColumn column;
    column.FieldDesc = FindField(name);
    const bool quoted = name.size() > 2 && name.front() == name.back() && (name[0] == '"' || name[0] == '\'');
    if (!column.FieldDesc && quoted)
      column.FieldDesc = FindField(StringView(name).substr(1, name.size() - 2));
    if (!column.FieldDesc) throw Exception(Format(u"Field %s not found", name));
    InitSortColumn(column);

    bool hasDirection = false, hasType = false;
    while (!atSeparator(code = parser.GetNext(lexem))) {
      const struct {
        StringView Word;
        bool IsDirection;
        int Value;
      } options[] = {{u"ASC", true, false},
                     {u"DESC", true, true},
                     {u"CS", false, stCaseSensitive},
                     {u"CIS", false, stCaseInsensitive},
                     {u"BIN", false, stBinary}};
      const auto* option = std::find_if(std::begin(options), std::end(options),
                                        [&](const auto& o) { return SameText(o.Word, lexem); });
      if (code != lcIdent || option == std::end(options)) InvalidFormat();
      if (std::exchange(option->IsDirection ? hasDirection : hasType, true)) InvalidFormat();
      if (option->IsDirection)
        column.DescendingOrder = option->Value;
      else
        column.SortType = static_cast<TSortType>(option->Value);
    }
    FIndexFields.push_back(column);
    if (code == lcEnd) break;
  }
}

int TMemData::CompareRecords(uint8_t* a, uint8_t* b) {
  bool calculated = false;
  for (const TSortColumn& column : FIndexFields) {
    const TFieldDesc* field = column.FieldDesc;
    if (field->FieldDescKind == fdkCalculated && !calculated && OnCalcRecordFields) {
      OnCalcRecordFields(SortRecBuf(0), a);
      OnCalcRecordFields(SortRecBuf(1), b);
      a = SortRecBuf(0);
      b = SortRecBuf(1);
      calculated = true;
    }
    const bool nullA = GetNull(field, a), nullB = GetNull(field, b);
    const int order =
        nullA || nullB ? nullB - nullA : CompareFields(field, a, b, GetSortOptions(column.SortType));
    if (order != 0) return column.DescendingOrder ? -order : order;
  }
  return 0;
}

void TMemData::SortItems() {
  if (!FFirstItem || (!HasSortColumns() && !FFetchOrderSaved)) return;
  std::vector<TItemHeader*> items;
  for (TItemHeader* item = FFirstItem; item; item = item->Next) items.push_back(item);
  if (HasSortColumns()) {
    MergeSort(items,
              [this](TItemHeader* a, TItemHeader* b) { return CompareRecords(a->Record(), b->Record()); });
    SaveFetchOrder();
  } else {
    // Back to the order of the fetch; what came later has no place in it and goes to the end.
    const auto place = [](const TItemHeader* item) {
      return item->SavedOrder > 0 ? item->SavedOrder : std::numeric_limits<int>::max();
    };
    MergeSort(items, [&](TItemHeader* a, TItemHeader* b) {
      return place(a) < place(b) ? -1 : place(b) < place(a) ? 1 : 0;
    });
    FFetchOrderSaved = false;
  }
  TItemHeader* previous = nullptr;
  for (TItemHeader* item : items) {
    item->Prev = previous;
    (previous ? previous->Next : FFirstItem) = item;
    previous = item;
  }
  previous->Next = nullptr;
  FLastItem = previous;
  ReorderAllItems();
}

void TMemData::MoveItem(int direction) {
  TItemHeader* const item = FCurrentItem;
  if (direction == 0 || !item) return;
  const auto passes = [&](TItemHeader* other) {
    const int order = CompareRecords(item->Record(), other->Record());
    return direction < 0 ? order < 0 : order > 0;
  };
  // The neighbours between which the item belongs.
  TItemHeader *before = item->Prev, *after = item->Next;
  if (FNumbers.InUse()) {
    after = direction < 0 ? FNumbers.FindEnd(FFirstItem, item, [&](auto* other) { return !passes(other); })
            : after       ? FNumbers.FindEnd(after, nullptr, passes)
                          : nullptr;
    if (after == item || after == item->Next) return;
    before = after ? after->Prev : FLastItem;
  } else {
    int steps = 0;
    if (direction < 0) {
      for (; before && passes(before); before = before->Prev) ++steps;
      after = before ? before->Next : FFirstItem;
    } else {
      for (; after && passes(after); after = after->Next) ++steps;
      before = after ? after->Prev : FLastItem;
    }
    if (steps == 0) return;
    CountWalk(steps);
  }
  const bool numbered = FNumbers.InUse(), shown = numbered && FNumbers.IsShown(item);
  if (numbered) FNumbers.Remove(item);
  (item->Prev ? item->Prev->Next : FFirstItem) = item->Next;
  (item->Next ? item->Next->Prev : FLastItem) = item->Prev;
  item->Prev = before;
  item->Next = after;
  (before ? before->Next : FFirstItem) = item;
  (after ? after->Prev : FLastItem) = item;
  if (numbered) FNumbers.Insert(item, shown);
}

}  // namespace tervak
