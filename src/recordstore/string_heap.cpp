#include "tervak/recordstore/string_heap.h"

#include "tervak/common/memory.h"
#include "tervak/runtime/exceptions.h"

namespace tervak {

namespace {

constexpr int kHeader = 6;
constexpr int kBlockSize = 0x4000;
constexpr int kLink = 8;  // at the start of a block
constexpr int kSmallest = kHeader + 8;
constexpr int kFreeCount = 100;

int SizeOf(const uint8_t* buffer) { return Marshal::ReadInt32(buffer, -kHeader); }
void SetSize(uint8_t* buffer, int size) { Marshal::WriteInt32(buffer, -kHeader, size); }
int CountOf(const void* buffer) { return Marshal::Read<uint16_t>(buffer, -2); }
void SetCount(void* buffer, int count) { Marshal::Write<uint16_t>(buffer, -2, static_cast<uint16_t>(count)); }

template <class Char>
int LengthOf(const Char* text) {
  int length = 0;
  while (Marshal::Read<Char>(text + length) != 0) ++length;
  return length;
}

}  // namespace

std::unique_lock<std::recursive_mutex> TStringHeap::Lock() {
  return FLock ? std::unique_lock(*FLock) : std::unique_lock<std::recursive_mutex>();
}

void TStringHeap::SetThreadSafety(bool value) {
  FLock = value ? std::make_unique<std::recursive_mutex>() : nullptr;
}

void TStringHeap::AddBlock() {
  auto* block = static_cast<uint8_t*>(::operator new(kBlockSize));
  Marshal::WritePtr(block, 0, FRoot);
  FRoot = block;
  FFree = kBlockSize - kLink;
}

void TStringHeap::PushFree(uint8_t* buffer, int sizeClass) {
  Marshal::WritePtr(buffer, 0, FSmallTab[sizeClass]);
  FSmallTab[sizeClass] = buffer;
}

uint8_t* TStringHeap::NewBuf(int size) {
  if (size <= 0) return nullptr;
  const auto lock = Lock();
  FEmpty = false;
  const int sizeClass = size / 8 + (size % 8 != 0);
  if (sizeClass > kSmallClasses) {
    uint8_t* buffer = static_cast<uint8_t*>(::operator new(static_cast<size_t>(size) + kHeader)) + kHeader;
    FHasLargeBuffers = true;
    SetSize(buffer, size);
    SetCount(buffer, kFreeCount + 1);
    return buffer;
  }
  if (uint8_t* buffer = FSmallTab[sizeClass]) {
    FSmallTab[sizeClass] = Marshal::ReadPtr<uint8_t>(buffer);
    SetCount(buffer, kFreeCount + 1);
    return buffer;
  }
  size = sizeClass * 8;
  if (!FRoot) {
    AddBlock();
  } else if (FFree < size + kHeader) {  // the rest of the block becomes a free buffer
    uint8_t* rest = FRoot + kBlockSize - FFree + kHeader;
    const int restClass = (FFree - kHeader) / 8;
    AddBlock();
    SetSize(rest, restClass * 8);
    SetCount(rest, kFreeCount);
    PushFree(rest, restClass);
  }
  uint8_t* buffer = FRoot + kBlockSize - FFree + kHeader;
  FFree -= size + kHeader;
  if (FFree < kSmallest) {  // no room for another buffer
    const int larger = size + (FFree & ~7);
    if (larger <= kSmallClasses * 8) size = larger;
    AddBlock();
  }
  SetSize(buffer, size);
  SetCount(buffer, kFreeCount + 1);
  return buffer;
}

void TStringHeap::DisposeBuf(void* buffer) {
  if (!buffer) return;
  const auto lock = Lock();
  const int count = CountOf(buffer);
  Assert(count > kFreeCount, "DisposeBuf failed");
  SetCount(buffer, count - 1);
  if (count > kFreeCount + 1) return;
  auto* data = static_cast<uint8_t*>(buffer);
  const int sizeClass = (SizeOf(data) + 7) / 8;
  Assert(sizeClass > 0, "SmallTab in DisposeBuf failed");
  if (sizeClass > kSmallClasses) {
    ::operator delete(data - kHeader);
  } else {
    PushFree(data, sizeClass);
  }
}

void TStringHeap::AddRefStr(void* buffer) {
  if (!buffer) return;
  const int count = CountOf(buffer);
  Assert(count > kFreeCount && count < UINT16_MAX, "AddRefStr failed");
  SetCount(buffer, count + 1);
}

int TStringHeap::HolderCount(const void* buffer) { return CountOf(buffer) - kFreeCount; }

uint8_t* TStringHeap::AllocStr(const char* source, int length) {
  if (!source) return nullptr;
  if (length < 0) length = LengthOf(source);
  uint8_t* buffer = NewBuf(length + 1);
  CopyBuffer(source, buffer, length);
  buffer[length] = 0;
  return buffer;
}

uint8_t* TStringHeap::AllocWideStr(const void* source, int length) {
  if (!source) return nullptr;
  if (length < 0) length = LengthOf(static_cast<const char16_t*>(source));
  uint8_t* buffer = NewBuf(2 * length + 2);
  CopyBuffer(source, buffer, 2 * ptrdiff_t{length});
  Marshal::WriteInt16(buffer, 2 * ptrdiff_t{length}, 0);
  return buffer;
}

void TStringHeap::Clear() {
  if (FEmpty) return;
  const auto lock = Lock();
  while (FRoot) {
    uint8_t* next = Marshal::ReadPtr<uint8_t>(FRoot);
    ::operator delete(FRoot);
    FRoot = next;
  }
  FFree = 0;
  std::fill(std::begin(FSmallTab), std::end(FSmallTab), nullptr);
  FEmpty = true;
  FHasLargeBuffers = false;
}

}  // namespace tervak
