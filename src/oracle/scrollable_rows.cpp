// A query whose cursor goes back, too (prScrollableCursor): one block of its rows is here, the others are fetched
// again when somebody goes there. Records have their rows' positions as order.
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

bool TOCIRecordSet::IsScrollable() const { return FFetchCursor && FFetchCursor->Scrollable; }

int TOCIRecordSet::FetchWindow(int rows, bool fetchBack) {
  const int start = fetchBack ? std::max(FWindowStart - rows, 0) : FWindowEnd;
  const int wanted = fetchBack ? FWindowStart - start : rows;
  const int fetched = wanted ? Command().FetchAt(start + 1, wanted) : 0;
  if (fetched) {
    FWindowStart = start;
    FWindowEnd = start + fetched;
  }
  return fetched;
}

void TOCIRecordSet::AddFetchedRows(TBlockHeader* block, int count, bool fetchBack) {
  if (!IsScrollable()) return TCRRecordSet::AddFetchedRows(block, count, fetchBack);
  for (int i = 0; i < count; ++i) FBlockManager.Item(block, i)->Order = FWindowStart + i + 1;
  FRecordCount = std::max(FRecordCount, FWindowEnd);
}

void TOCIRecordSet::MoveWindow(int position) {
  DropRecords(nullptr);
  FWindowStart = FWindowEnd = position;
}

void TOCIRecordSet::SetToBegin() {
  const bool moves = IsScrollable() && FWindowStart > 0;
  if (moves) MoveWindow(0);
  TCRRecordSet::SetToBegin();
  if (moves) FEof = false;
}

// The last row is fetched to learn its number.
void TOCIRecordSet::ScrollToEnd() {
  try {
    const ScopedValue wait(Command().Connection().ErrorsWait, true);
    TBlockHeader* const block = AllocFetchBlock();
    const Finally giveBack([&] { GiveBackFetchBlock(block); });
    DefineBlock(block);
    FRecordCount = Command().FetchLast();
  } catch (EDAError& error) {
    Command().Connection().RaiseError(error);
  }
  MoveWindow(FRecordCount);
  FCurrentItem = nullptr;
  FEof = true;
  FBof = FRecordCount == 0;
}

void TOCIRecordSet::SetRecordNo(int recNo) {
  if (!IsScrollable() || recNo < 1 || (recNo > FWindowStart && recNo <= FWindowEnd))
    return TCRRecordSet::SetRecordNo(recNo);
  const int before = FCurrentItem ? FCurrentItem->Order : 0;
  const auto go = [&](int row) {
    MoveWindow(row - 1);
    if (!Fetch()) return false;
    FCurrentItem = FFirstItem;
    FBof = FEof = false;
    return true;
  };
  if (!go(recNo) && before) go(before);
}

}  // namespace tervak
