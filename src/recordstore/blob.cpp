#include "tervak/recordstore/blob.h"

#include "tervak/common/encoding.h"
#include "tervak/common/memory.h"

namespace tervak {

TSharedObject* VariantToSharedObject(const Variant& value) {
  if (value.IsClear()) return nullptr;
  Assert(value.IsObject(), "The value is not an object");
  return value.Object();
}

Variant SharedObjectToVariant(TSharedObject* object) { return Variant(Ref<TSharedObject>(object)); }

void TBlob::AfterConstruction() {
  TSharedObject::AfterConstruction();
  FData = CreateBlobData();
}

void TBlob::BeforeDestruction() noexcept {
  Quietly([&] { FreeBlob(); });
  TSharedObject::BeforeDestruction();
}

Ref<TCRBlobData> TBlob::CreateBlobData() { return NewShared<TCRBlobData>(); }

Ref<TBlob> TBlob::CreateClone() { return NewShared<TBlob>(FIsUnicode); }

Ref<TBlob> TBlob::Clone(bool fromRollback, bool shareValue) {
  Ref<TBlob> clone = CreateClone();
  const RollbackUse use(*this, fromRollback);
  if (fromRollback || shareValue) clone->SetData(FData.Get());
  return clone;
}

void TBlob::SetData(TCRBlobData* data) {
  if (data == FData.Get()) return;
  Assert(!IsRollbackUsed(), "The blob shows its rollback copy");
  Assert(data != nullptr, "A blob needs data");
  FData = Ref<TCRBlobData>(data);
}

void TBlob::UseRollback(bool value) {
  if (value && FRollback && !FSavedData) {
    FSavedData = std::exchange(FData, FRollback);
  } else if (!value && FSavedData) {
    FData = std::exchange(FSavedData, nullptr);
  }
}

void TBlob::SaveToRollback() {
  if (!FNeedRollback) throw Exception(u"Blob must be in cached mode");
  Ref<TCRBlobData> copy = CreateBlobData();
  FData->MoveTo(*copy);
  FRollback = std::move(copy);
}

void TBlob::BeforeChange() {
  if (FNeedRollback && !FRollback) SaveToRollback();
}

void TBlob::Cancel() {
  if (FRollback) FData = std::exchange(FRollback, nullptr);
}

void TBlob::SetSize(uint32_t newSize) {
  BeforeChange();
  FData->SetSize(newSize);
}

uint32_t TBlob::Read(uint32_t position, uint32_t count, void* dest) {
  CheckValue();
  return FData->Read(position, count, dest);
}

void TBlob::Write(uint32_t position, uint32_t count, const void* source) {
  BeforeChange();
  FData->Write(position, count, source);
}

void TBlob::Truncate(uint32_t newSize) {
  BeforeChange();
  FData->Truncate(newSize);
}

void TBlob::Clear() {
  if (!IsNull()) BeforeChange();
  FData->Clear();
}

bool TBlob::IsNull() {
  CheckValue();
  return FData->IsNull && FData->IsEmpty();
}

bool TBlob::IsEmpty() {
  CheckValue();
  return FData->IsEmpty();
}

void TBlob::AddCR() {
  CheckValue();
  BeforeChange();
  FData->AddCR(FIsUnicode);
}

void TBlob::RemoveCR() {
  CheckValue();
  BeforeChange();
  FData->RemoveCR(FIsUnicode);
}

void TBlob::LoadFromStream(TStream& stream) {
  Clear();
  FData->IsNull = false;  // an empty stream is a value, too
  stream.SetPosition(0);
  Bytes chunk(GetPieceSize());
  for (uint32_t position = 0;;) {
    const auto count = static_cast<uint32_t>(stream.Read(chunk.data(), chunk.size()));
    if (!count) return;
    Write(position, count, chunk.data());
    position += count;
  }
}

void TBlob::SaveToStream(TStream& stream) {
  stream.SetSize(0);
  const Bytes value = GetAsBytes();
  stream.WriteExact(value.data(), value.size());
}

Bytes TBlob::GetAsBytes() {
  CheckValue();
  Bytes value(GetSize());
  if (!value.empty()) value.resize(Read(0, static_cast<uint32_t>(value.size()), value.data()));
  return value;
}

void TBlob::SetAsBytes(const Bytes& value) {
  Clear();
  Write(0, static_cast<uint32_t>(value.size()), value.data());
}

AnsiString TBlob::GetAsAnsiString() {
  if (FIsUnicode) return WideToAnsi(GetAsWideString());
  CheckValue();
  AnsiString value(GetSize(), '\0');
  if (!value.empty()) value.resize(Read(0, static_cast<uint32_t>(value.size()), value.data()));
  return value;
}

void TBlob::SetAsAnsiString(AnsiView value) {
  if (FIsUnicode) return SetAsWideString(AnsiToWide(value));
  Clear();
  Write(0, static_cast<uint32_t>(value.size()), value.data());
}

String TBlob::GetAsWideString() {
  if (!FIsUnicode) return AnsiToWide(GetAsAnsiString());
  CheckValue();
  String value((GetSize() + 1) / 2, u'\0');
  if (!value.empty()) Read(0, 0, value.data());
  return value;
}

void TBlob::SetAsWideString(StringView value) {
  if (!FIsUnicode) return SetAsAnsiString(WideToAnsi(value));
  Clear();
  Write(0, static_cast<uint32_t>(2 * value.size()), value.data());
}

void TBlob::SetIsUnicode(bool value) {
  if (value == FIsUnicode) return;
  // Every blob that shares the bytes goes on with the old ones.
  const auto recode = [&](Ref<TCRBlobData>& data) {
    if (!data || data->IsEmpty()) return;
    Bytes old(data->GetSize());
    data->Read(0, 0, old.data());
    const Encoding& from = FIsUnicode ? Encoding::Unicode() : Encoding::Default();
    const Encoding& to = value ? Encoding::Unicode() : Encoding::Default();
    const Bytes text = Encoding::Convert(from, to, old);
    data = CreateBlobData();
    data->Write(0, static_cast<uint32_t>(text.size()), text.data());
  };
  CheckValue();
  recode(FData);
  recode(FRollback);
  FIsUnicode = value;
}

// Walks the value in parts that end between characters: visit(part, size of its other form) until it
// returns false. Returns whether the end was reached.
template <class Visit>
bool TBlob::WalkText(Visit visit) {
  const Encoding& own = FIsUnicode ? Encoding::Unicode() : Encoding::Default();
  Bytes part(1 << 16);
  for (uint32_t position = 0;;) {
    uint32_t count = Read(position, static_cast<uint32_t>(part.size()), part.data());
    if (!count) return true;
    const size_t tail = own.IncompleteTail({part.data(), count});
    if (tail < count) count -= static_cast<uint32_t>(tail);
    position += count;
    if (!visit(std::span<const uint8_t>(part.data(), count))) return false;
  }
}

namespace {

uint32_t OtherSize(std::span<const uint8_t> text, bool isUnicode) {
  if (isUnicode) {
    String units((text.size() + 1) / 2, u'\0');
    std::memcpy(units.data(), text.data(), text.size());
    return static_cast<uint32_t>(AnsiLength(units));
  }
  return static_cast<uint32_t>(2 *
                               AnsiToWide({reinterpret_cast<const char*>(text.data()), text.size()}).size());
}

}  // namespace

uint32_t TBlob::SizeOfOtherForm() {
  if (Encoding::Default().IsSingleByte()) return FIsUnicode ? GetSize() / 2 : GetSize() * 2;
  uint32_t size = 0;
  WalkText([&](std::span<const uint8_t> part) {
    size += OtherSize(part, FIsUnicode);
    return true;
  });
  return size;
}

uint32_t TBlob::GetSizeAnsi() {
  Assert(FIsUnicode, "The blob is not UTF-16");
  return SizeOfOtherForm();
}

uint32_t TBlob::GetSizeUni() {
  Assert(!FIsUnicode, "The blob is UTF-16");
  return SizeOfOtherForm();
}

uint32_t TBlob::TranslatePosition(uint32_t other) {
  if (Encoding::Default().IsSingleByte()) return FIsUnicode ? other * 2 : other / 2;
  const Encoding& own = FIsUnicode ? Encoding::Unicode() : Encoding::Default();
  uint32_t position = 0;
  WalkText([&](std::span<const uint8_t> part) {
    const uint32_t size = OtherSize(part, FIsUnicode);
    if (size <= other) {
      other -= size;
      position += static_cast<uint32_t>(part.size());
      return other > 0;
    }
    while (other > 0) {  // a character at a time
      size_t length = 1;
      while (length < part.size() && own.IncompleteTail(part.first(length)) > 0) ++length;
      const uint32_t step = OtherSize(part.first(length), FIsUnicode);
      if (step > other) break;
      other -= step;
      position += static_cast<uint32_t>(length);
      part = part.subspan(length);
    }
    return false;
  });
  if (other > 0) throw Exception(u"Invalid BLOB position");
  return position;
}

uint32_t TBlob::TranslatePositionToUni(uint32_t ansiPos) {
  Assert(FIsUnicode, "The blob is not UTF-16");
  return TranslatePosition(ansiPos);
}

uint32_t TBlob::TranslatePositionToAnsi(uint32_t uniPos) {
  Assert(!FIsUnicode, "The blob is UTF-16");
  return TranslatePosition(uniPos);
}

uint32_t TBlob::ReadConverted(uint32_t position, uint32_t count, void* dest) {
  if (count == 0) count = UINT32_MAX;
  const Encoding& from = FIsUnicode ? Encoding::Unicode() : Encoding::Default();
  const Encoding& to = FIsUnicode ? Encoding::Default() : Encoding::Unicode();
  uint32_t done = 0;
  WalkText([&](std::span<const uint8_t> part) {
    const Bytes text = Encoding::Convert(from, to, part);
    const auto size = static_cast<uint32_t>(text.size());
    if (position >= size) {
      position -= size;
      return true;
    }
    const uint32_t taken = std::min(size - position, count - done);
    std::memcpy(static_cast<uint8_t*>(dest) + done, text.data() + position, taken);
    done += taken;
    position = 0;
    return done < count;
  });
  return done;
}

}  // namespace tervak
