#pragma once

#include "tervak/recordstore/mem_data_set.h"

namespace tervak {

// The value of a large field in the record that its dataset stands on: bytes, 8-bit text, or UTF-16 text for
// TWideMemoField. Works on the value itself, in the record buffer of the moment it was made, and must not
// outlive that record. Without a record it reads nothing and takes nothing.
class TBlobStream : public TStream {
 public:
  TBlobStream(TBlobField& field, TBlobStreamMode mode);  // bmWrite empties the value
  ~TBlobStream() override;                               // tells the dataset of a change
  size_t Read(void* buffer, size_t count) override;
  size_t Write(const void* buffer, size_t count) override;
  int64_t Seek(int64_t offset, TSeekOrigin origin) override;
  int64_t Size() override;
  void SetSize(int64_t size) override;
  void Truncate();  // at the position; a value cut to nothing is null

 private:
  template <class F>
  auto WithValue(F&& work);  // all that touches it
  void TellChange() noexcept;

  TBlobField& FField;
  TMemDataSet& FDataSet;
  TFieldDesc* FDesc;
  uint8_t* FRecBuf;  // null = not opened
  TBlobStreamMode FMode;
  bool FOldValue;  // reads the value from before the edit
  bool FUnicode;
  bool FModified = false;
  uint32_t FPosition = 0;
};

}  // namespace tervak
