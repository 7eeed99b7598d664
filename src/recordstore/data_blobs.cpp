// The large values of a record, as a dataset's blob streams see them: in bytes of the form that the caller
// works with, which need not be the blob's own.
#include "tervak/common/encoding.h"
#include "tervak/common/memory.h"
#include "tervak/recordstore/data.h"

namespace tervak {

TSharedObject* TData::GetFieldObject(const TFieldDesc* field, const uint8_t* recBuf) const {
  return Marshal::ReadPtr<TSharedObject>(recBuf, field->DataOffset);
}

TBlob* TData::FindBlob(const TFieldDesc* field, const uint8_t* recBuf) const {
  return static_cast<TBlob*>(GetFieldObject(field, recBuf));
}

TBlob* TData::GetBlob(const TFieldDesc* field, uint8_t* recBuf) {
  if (!field->IsBlob()) throw Exception(u"Field is not BLOB");
  TSharedObject* object = nullptr;
  uint16_t length;
  GetField(field, recBuf, &object, length, false);
  auto* blob = static_cast<TBlob*>(object);
  if (!blob) {
    AssertionFailed(u"Object for field " + field->Name() + u" (" + IntToStr(field->FieldNo - 1) + u") = nil");
  }
  return blob;
}

void TData::SetBlob(const TFieldDesc* field, uint8_t* recBuf, Ref<TBlob> blob) {
  if (!field->IsBlob()) throw Exception(u"Field is not BLOB");
  TSharedObject* object = blob.Detach();
  Marshal::WritePtr(recBuf, field->DataOffset, object);
}

uint32_t TData::ReadBlob(const TFieldDesc* field, uint8_t* recBuf, uint32_t position, uint32_t count,
                         void* dest, bool fromRollback, bool asUnicode) {
  TBlob& blob = *GetBlob(field, recBuf);
  const RollbackUse use(blob, fromRollback);
  return blob.IsUnicode() == asUnicode ? blob.Read(position, count, dest)
                                       : blob.ReadConverted(position, count, dest);
}

void TData::WriteBlob(const TFieldDesc* field, uint8_t* recBuf, uint32_t position, uint32_t count,
                      const void* source, bool isUnicode) {
  TBlob& blob = *GetBlob(field, recBuf);
  blob.EnableRollback();
  if (blob.IsUnicode() == isUnicode) {
    blob.Write(position, count, source);
  } else {
    const Encoding& from = isUnicode ? Encoding::Unicode() : Encoding::Default();
    const Encoding& to = isUnicode ? Encoding::Default() : Encoding::Unicode();
    const Bytes text = Encoding::Convert(from, to, {static_cast<const uint8_t*>(source), count});
    position = isUnicode ? blob.TranslatePositionToAnsi(position) : blob.TranslatePositionToUni(position);
    blob.Write(position, static_cast<uint32_t>(text.size()), text.data());
  }
  SetNull(field, recBuf, false);
}

void TData::TruncateBlob(const TFieldDesc* field, uint8_t* recBuf, uint32_t newSize, bool isUnicode) {
  TBlob& blob = *GetBlob(field, recBuf);
  blob.EnableRollback();
  if (blob.IsUnicode() != isUnicode)
    newSize = isUnicode ? blob.TranslatePositionToAnsi(newSize) : blob.TranslatePositionToUni(newSize);
  blob.Truncate(newSize);
  if (newSize == 0) SetNull(field, recBuf, true);
}

uint32_t TData::GetBlobSize(const TFieldDesc* field, uint8_t* recBuf, bool fromRollback, bool asUnicode) {
  if (GetNull(field, recBuf) && !fromRollback) return 0;
  TBlob& blob = *GetBlob(field, recBuf);
  const RollbackUse use(blob, fromRollback);
  if (blob.IsUnicode() == asUnicode) return blob.GetSize();
  return asUnicode ? blob.GetSizeUni() : blob.GetSizeAnsi();
}

void TData::SetBlobSize(const TFieldDesc* field, uint8_t* recBuf, uint32_t newSize, bool onRollback,
                        bool asUnicode) {
  SetNull(field, recBuf, newSize == 0 && !onRollback);
  TBlob& blob = *GetBlob(field, recBuf);
  const RollbackUse use(blob, onRollback);
  if (!onRollback) blob.EnableRollback();
  if (blob.IsUnicode() != asUnicode) {
    const uint32_t size = asUnicode ? blob.GetSizeUni() : blob.GetSizeAnsi();
    if (newSize > size) {
      const uint32_t more = newSize - size;
      newSize = blob.GetSize() + (asUnicode ? more / 2 : more * 2);
    } else {
      newSize = asUnicode ? blob.TranslatePositionToAnsi(newSize) : blob.TranslatePositionToUni(newSize);
    }
  }
  if (newSize)
    blob.SetSize(newSize);
  else
    blob.Truncate(0);
}

}  // namespace tervak
