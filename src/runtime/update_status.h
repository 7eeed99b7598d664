// What happened to a record, and what became of sending it. The ordinals are stored in record headers.
#pragma once

#include <cstdint>

namespace tervak {

enum TUpdateStatus : uint8_t { usUnmodified, usModified, usInserted, usDeleted };
enum TUpdateKind : uint8_t { ukModify, ukInsert, ukDelete };
enum TUpdateAction : uint8_t {
  uaFail,
  uaAbort,
  uaSkip,
  uaRetry,
  uaApplied,
  uaNotApplied = 5,  // nothing was sent since the record last changed
  uaBatched = 6,     // handed to a batch that is not sent yet
  uaDefault = 10     // an update handler leaves the record to the updater
};

template <class... K>
constexpr int UpdateKinds(K... kinds) {  // a set of update kinds or of statuses: bit n for ordinal n
  return (0 | ... | (1 << kinds));
}

}  // namespace tervak
