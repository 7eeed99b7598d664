#pragma once

#include "components/metadata_dataset.h"
#include "universal/connection.h"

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
