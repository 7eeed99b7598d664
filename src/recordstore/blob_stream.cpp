#include "tervak/recordstore/blob_stream.h"

#include <algorithm>

namespace tervak {

namespace {

TMemDataSet& DataSetOf(const TField& field) {
  auto* dataSet = dynamic_cast<TMemDataSet*>(field.DataSet());
  if (!dataSet) throw EInvalidCast(Format(u"Field '%s' has no record store", field.DisplayName()));
  return *dataSet;
}

}  // namespace

TBlobStream::TBlobStream(TBlobField& field, TBlobStreamMode mode)
    : FField(field),
      FDataSet(DataSetOf(field)),
      FDesc(FDataSet.GetFieldDesc(field)),
      FRecBuf(FDesc ? FDataSet.GetActiveRecBuf() : nullptr),
      FMode(mode),
      FOldValue(FDataSet.State() == dsOldValue),
      FUnicode(field.DataType() == ftWideMemo) {
  if (!FRecBuf || mode == bmRead) return;
  if (!field.Modified) {
    if (field.ReadOnly)
      DatabaseError(Format(u"Field '%s' cannot be modified", field.DisplayName()), &FDataSet);
    const TDataSetState state = FDataSet.State();
    if (state != dsEdit && state != dsInsert && state != dsNewValue)
      DatabaseError(u"Dataset not in edit or insert mode", &FDataSet);
  }
  if (mode == bmWrite) Truncate();
}

TBlobStream::~TBlobStream() { TellChange(); }

void TBlobStream::TellChange() noexcept {
  if (!std::exchange(FModified, false)) return;
  FField.Modified = true;
  Quietly([&] { FDataSet.DataEvent(deFieldChange, &FField); });
}

template <class F>
auto TBlobStream::WithValue(F&& work) {
  return FDataSet.WithValues([&] {
    try {
      return work(*FDataSet.Data());
    } catch (...) {
      TellChange();  // what the error leads to may close the dataset
      throw;
    }
  });
}

int64_t TBlobStream::Size() {
  if (!FRecBuf) return 0;
  return WithValue([&](TData& data) { return data.GetBlobSize(FDesc, FRecBuf, FOldValue, FUnicode); });
}

size_t TBlobStream::Read(void* buffer, size_t count) {
  const int64_t left = Size() - FPosition;
  if (left <= 0 || count == 0) return 0;
  const uint32_t wanted = static_cast<uint32_t>(std::min<uint64_t>(count, static_cast<uint64_t>(left)));
  const uint32_t got = WithValue([&](TData& data) {
    return data.ReadBlob(FDesc, FRecBuf, FPosition, wanted, buffer, FOldValue, FUnicode);
  });
  FPosition += got;
  return got;
}

size_t TBlobStream::Write(const void* buffer, size_t count) {
  if (!FRecBuf) return 0;
  if (FMode == bmRead) throw EStreamError(u"Stream write error");
  if (count > UINT32_MAX - FPosition) throw EStreamError(u"The value is too large for the field");
  WithValue([&](TData& data) {
    data.WriteBlob(FDesc, FRecBuf, FPosition, static_cast<uint32_t>(count), buffer, FUnicode);
  });
  FPosition += static_cast<uint32_t>(count);
  FModified = true;
  return count;
}

int64_t TBlobStream::Seek(int64_t offset, TSeekOrigin origin) {
  const int64_t base = origin == TSeekOrigin::Beginning ? 0
                       : origin == TSeekOrigin::Current ? FPosition
                                                        : Size();
  const int64_t position = base + offset;
  if (position < 0 || position > UINT32_MAX) throw EStreamError(u"Invalid stream position");
  FPosition = static_cast<uint32_t>(position);
  return position;
}

void TBlobStream::SetSize(int64_t size) {
  if (!FRecBuf) return;
  if (FMode == bmRead) throw EStreamError(u"Stream write error");
  if (size < 0 || size > UINT32_MAX) throw EStreamError(u"Invalid stream size");
  WithValue([&](TData& data) {
    data.SetBlobSize(FDesc, FRecBuf, static_cast<uint32_t>(size), FOldValue, FUnicode);
  });
  FModified = true;
}

void TBlobStream::Truncate() {
  if (!FRecBuf) return;
  WithValue([&](TData& data) { data.TruncateBlob(FDesc, FRecBuf, FPosition, FUnicode); });
  FModified = true;
}

}  // namespace tervak
