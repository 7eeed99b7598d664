#include <cstdlib>

#include "tervak/common/memory.h"
#include "tervak/recordstore/blob.h"

namespace tervak {

TPieceHeader* TCRBlobData::AllocPiece(uint32_t size) {
  Assert(size > 0, "A piece of a blob cannot be empty");
  void* memory = std::malloc(sizeof(TPieceHeader) + size);
  if (!memory) throw std::bad_alloc();
  auto* piece = static_cast<TPieceHeader*>(memory);
  *piece = {0, size, 0, nullptr, nullptr, 0};
  return piece;
}

void TCRBlobData::ReallocPiece(TPieceHeader*& piece, uint32_t newSize) {
  if (newSize == 0) {
    FreePiece(piece);
    piece = nullptr;
    return;
  }
  if (newSize == piece->Size) return;
  void* memory = std::realloc(static_cast<void*>(piece), sizeof(TPieceHeader) + newSize);
  if (!memory) throw std::bad_alloc();
  piece = static_cast<TPieceHeader*>(memory);
  piece->Size = newSize;
  piece->Used = std::min<uint32_t>(piece->Used, newSize);
  if (!piece->Blob) return;
  (piece->Prev ? piece->Prev->Next : FFirstPiece) = piece;
  if (piece->Next) piece->Next->Prev = piece;
}

int32_t TCRBlobData::Stamp() const {
  const auto address = reinterpret_cast<uintptr_t>(this);
  return static_cast<int32_t>(static_cast<uint32_t>(address) ^ static_cast<uint32_t>(address >> 32));
}

void TCRBlobData::AppendPiece(TPieceHeader* piece) {
  piece->Blob = Stamp();
  piece->Prev = nullptr;
  piece->Next = nullptr;
  if (!FFirstPiece) {
    FFirstPiece = piece;
    return;
  }
  TPieceHeader* last = FFirstPiece;
  while (last->Next) last = last->Next;
  last->Next = piece;
  piece->Prev = last;
}

void TCRBlobData::DeletePiece(TPieceHeader* piece) {
  Assert(piece->Blob == Stamp(), "The piece belongs to another blob");
  (piece->Prev ? piece->Prev->Next : FFirstPiece) = piece->Next;
  if (piece->Next) piece->Next->Prev = piece->Prev;
  piece->Blob = 0;
  piece->Prev = piece->Next = nullptr;
}

void TCRBlobData::FreePiece(TPieceHeader* piece) {
  if (!piece) return;
  if (piece->Blob) DeletePiece(piece);
  std::free(piece);
}

void TCRBlobData::FreePieces() {
  while (FFirstPiece) {
    TPieceHeader* next = FFirstPiece->Next;
    std::free(FFirstPiece);
    FFirstPiece = next;
  }
}

void TCRBlobData::BeforeDestruction() noexcept {
  FreePieces();
  TSharedObject::BeforeDestruction();
}

void TCRBlobData::ShrinkPieces() {
  for (TPieceHeader* piece = FFirstPiece; piece;) {
    TPieceHeader* next = piece->Next;
    ShrinkPiece(piece);
    piece = next;
  }
}

uint32_t TCRBlobData::StoredSize() const {
  uint64_t size = 0;
  for (const TPieceHeader* piece = FFirstPiece; piece; piece = piece->Next) size += piece->Used;
  Assert(size <= UINT32_MAX, "The blob is too large");
  return static_cast<uint32_t>(size);
}

void TCRBlobData::SetSize(uint32_t newSize) {
  const uint32_t size = StoredSize();
  if (newSize < size) {
    Truncate(newSize);
  } else if (newSize > size) {
    TPieceHeader* piece = AllocPiece(newSize - size);
    std::memset(piece->Data(), 0, piece->Size);
    piece->Used = piece->Size;
    AppendPiece(piece);
  }
}

void TCRBlobData::Clear() {
  Truncate(0);
  IsNull = true;
}

void TCRBlobData::Truncate(uint32_t newSize) {
  if (newSize == 0) {
    FreePieces();
    return;
  }
  for (TPieceHeader* piece = FFirstPiece; piece; piece = piece->Next) {
    piece->Used = std::min<uint32_t>(piece->Used, newSize);
    newSize -= piece->Used;
  }
}

uint32_t TCRBlobData::Read(uint32_t position, uint32_t count, void* dest) {
  if (count == 0) count = UINT32_MAX;
  auto* to = static_cast<uint8_t*>(dest);
  uint32_t done = 0;
  for (TPieceHeader* piece = FFirstPiece; piece && done < count; piece = piece->Next) {
    if (position >= piece->Used) {
      position -= piece->Used;
      continue;
    }
    const uint32_t part = std::min(piece->Used - position, count - done);
    std::memcpy(to + done, piece->Data() + position, part);
    done += part;
    position = 0;
  }
  return done;
}

void TCRBlobData::Write(uint32_t position, uint32_t count, const void* source) {
  IsNull = false;
  const uint32_t size = StoredSize();
  position = std::min(position, size);
  if (count > UINT32_MAX - position) throw Exception(u"The blob is too large");
  const auto* from = static_cast<const uint8_t*>(source);

  // Within the value only bytes that are in use change: room left in a piece is no part of it.
  uint32_t offset = 0;
  TPieceHeader* last = FFirstPiece;  // with data
  for (TPieceHeader* piece = FFirstPiece; piece; piece = piece->Next) {
    if (!piece->Used) continue;
    last = piece;
    if (count && position < offset + piece->Used) {
      const uint32_t start = position - offset;
      const uint32_t part = std::min(piece->Used - start, count);
      std::memcpy(piece->Data() + start, from, part);
      from += part, count -= part, position += part;
    }
    offset += piece->Used;
  }
  // What is left continues the value: into the room behind its last byte, then into new pieces. These are
  // no smaller than the value so far, up to the normal size, so that many small writes stay cheap.
  for (TPieceHeader* piece = last; count;) {
    if (!piece) {
      const uint32_t most = std::max(PieceSize, LargePieceSize);
      piece = AllocPiece(std::min(std::max(count, std::min(position, PieceSize)), most));
      AppendPiece(piece);
    }
    const uint32_t part = std::min(piece->Size - piece->Used, count);
    std::memcpy(piece->Data() + piece->Used, from, part);
    piece->Used += part;
    from += part, count -= part, position += part;
    piece = piece->Next;
  }
}

void TCRBlobData::Defrag(uint32_t minSize) {
  uint32_t rest = StoredSize();
  if (minSize == 0 || minSize > rest) minSize = rest;
  TPieceHeader* piece = FFirstPiece;
  while (piece) {  // pieces that are large enough stay
    TPieceHeader* next = piece->Next;
    if (!piece->Used) {
      FreePiece(piece);
    } else if (piece->Used >= minSize || piece->Used == rest) {
      rest -= piece->Used;
    } else {
      break;
    }
    piece = next;
  }
  if (!piece) return;
  std::vector<TPieceHeader*> old;
  for (TPieceHeader* p = piece; p; p = p->Next) old.push_back(p);
  TPieceHeader* into = nullptr;
  for (TPieceHeader* p : old) {
    for (uint32_t done = 0; done < p->Used;) {
      if (!into || into->Used == into->Size) {
        into = AllocPiece(std::min(minSize, rest));
        AppendPiece(into);
      }
      const uint32_t part = std::min(p->Used - done, into->Size - into->Used);
      std::memcpy(into->Data() + into->Used, p->Data() + done, part);
      into->Used += part, done += part, rest -= part;
    }
    FreePiece(p);
  }
}

void TCRBlobData::MoveTo(TCRBlobData& dest) {
  const uint32_t size = StoredSize();
  TPieceHeader* copy = nullptr;
  if (size) {
    copy = AllocPiece(size);
    copy->Used = TCRBlobData::Read(0, size, copy->Data());
  }
  dest.FreePieces();
  dest.IsNull = IsNull;
  if (!size) return;
  dest.FFirstPiece = std::exchange(FFirstPiece, nullptr);
  for (TPieceHeader* piece = dest.FFirstPiece; piece; piece = piece->Next) piece->Blob = dest.Stamp();
  AppendPiece(copy);
}

namespace {

// Calls put(unit) for every unit of the new value.
template <class Char, class Put>
void ExpandLineEnds(const uint8_t* text, size_t count, Put put) {
  constexpr bool expandsLastCR = sizeof(Char) == 1;
  bool afterCR = false;
  for (size_t i = 0; i < count; ++i) {
    const auto c = Marshal::Read<Char>(text, static_cast<ptrdiff_t>(i * sizeof(Char)));
    if (c == '\n' && !afterCR) put('\r');
    put(c);
    afterCR = c == '\r';
  }
  if (afterCR && expandsLastCR) put('\n');
}

template <class Char, class Put>
void CollapseLineEnds(const uint8_t* text, size_t count, Put put) {
  bool heldCR = false;
  for (size_t i = 0; i < count; ++i) {
    const auto c = Marshal::Read<Char>(text, static_cast<ptrdiff_t>(i * sizeof(Char)));
    if (heldCR && c != '\n') put('\r');
    heldCR = c == '\r';
    if (!heldCR) put(c);
  }
  if (heldCR) put('\r');
}

}  // namespace

template <class Char>
void TCRBlobData::ConvertLineEnds(bool expand) {
  MakePlain();
  Defrag();
  TPieceHeader* source = FFirstPiece;
  if (!source) return;
  const size_t count = source->Used / sizeof(Char);
  std::vector<TPieceHeader*> pieces;
  const auto put = [&](Char c) {
    if (pieces.empty() || pieces.back()->Size - pieces.back()->Used < sizeof(Char)) {
      const auto wanted = static_cast<uint32_t>(std::min<size_t>(source->Used + 2 * sizeof(Char), PieceSize));
      pieces.reserve(pieces.size() + 1);
      pieces.push_back(AllocPiece(std::max<uint32_t>(wanted, sizeof(Char))));
    }
    Marshal::Write<Char>(pieces.back()->Data(), pieces.back()->Used, c);
    pieces.back()->Used += sizeof(Char);
  };
  try {
    if (expand) {
      ExpandLineEnds<Char>(source->Data(), count, put);
    } else {
      CollapseLineEnds<Char>(source->Data(), count, put);
    }
  } catch (...) {
    for (TPieceHeader* piece : pieces) std::free(piece);
    throw;
  }
  FreePieces();
  for (TPieceHeader* piece : pieces) AppendPiece(piece);
}

void TCRBlobData::AddCR(bool isUnicode) {
  isUnicode ? ConvertLineEnds<char16_t>(true) : ConvertLineEnds<char>(true);
}
void TCRBlobData::RemoveCR(bool isUnicode) {
  isUnicode ? ConvertLineEnds<char16_t>(false) : ConvertLineEnds<char>(false);
}

}  // namespace tervak
