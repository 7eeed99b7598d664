#pragma once

#include "tervak/components/loader.h"
#include "tervak/universal/errors.h"
#include "tervak/universal/specific_options.h"

namespace tervak {

// Loads many rows into a table through a universal connection; components/loader.h shows how.
class TUniLoader : public TDALoader {
 public:
  explicit TUniLoader(TComponent* owner = nullptr);

  void CreateColumns() override {
    WrapErrors([&] { TDALoader::CreateColumns(); });
  }
  void Load() override {
    WrapErrors([&] { TDALoader::Load(); });
  }
  void PutColumnData(int column, int row, const Variant& value) override {
    WrapErrors([&] { TDALoader::PutColumnData(column, row, value); });
  }

  TSpecificOptionsList SpecificOptions;

 protected:
  void AssignTo(TPersistent& target) const override;
  void SetLoaderOptions(TCRLoader& loader) override { GetProvider().SetObjectProps(loader, SpecificOptions); }

 private:
  const TUniProvider& GetProvider() const;
};

}  // namespace tervak
