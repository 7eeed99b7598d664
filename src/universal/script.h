#pragma once

#include "tervak/components/script.h"
#include "tervak/universal/dataset.h"

namespace tervak {

// A script on a universal connection, cut into statements by the rules of its provider.
class TUniScript : public TDAScript {
 public:
  using TDAScript::TDAScript;

 protected:
  TDAScriptProcessorClass GetProcessorClass() const override;
  Own<TCustomDASQL> CreateCommand() override { return New<TUniSQL>(); }
};

}  // namespace tervak
