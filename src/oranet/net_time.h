// Descriptors of times and intervals.
#pragma once

#include "tervak/oranet/net_handle.h"
#include "tervak/oratypes/datetime_value.h"
#include "tervak/oratypes/interval.h"

namespace tervak {

class TNetDateTime : public TNetHandle {
 public:
  TNetDateTime(TNetHandle* parent, uint32_t descriptorType) : TNetHandle(parent), Value(descriptorType) {}
  TOCIDateTime Value;
};

class TNetInterval : public TNetHandle {
 public:
  using TNetHandle::TNetHandle;
  virtual TOCIInterval& Value() = 0;
};

template <class T>
class TNetIntervalOf : public TNetInterval {
 public:
  using TNetInterval::TNetInterval;
  T& Value() override { return FValue; }

 private:
  T FValue;
};

}  // namespace tervak
