#pragma once

#include "components/script.h"
#include "universal/dataset.h"

namespace tervak {

class TUniScript : public TDAScript {
 public:
  using TDAScript::TDAScript;

 protected:
  TDAScriptProcessorClass GetProcessorClass() const override;
  Own<TCustomDASQL> CreateCommand() override { return New<TUniSQL>(); }
};

}  // namespace tervak
