#pragma once

#include "tervak/components/metadata_dataset.h"
#include "tervak/universal/connection.h"

namespace tervak {

// What is in the database behind a universal connection.
class TUniMetaData : public TDAMetaData {
 public:
  using TDAMetaData::TDAMetaData;

 protected:
  void OpenCursor(bool infoOnly) override {
    WrapErrors([&] { TDAMetaData::OpenCursor(infoOnly); });
  }
};

}  // namespace tervak
