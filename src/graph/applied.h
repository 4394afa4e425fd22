// A shard's applied index, which is its position in the log, and the reply to an applied batch.

#pragma once

#include <cstdint>

#include "graph/error.h"
#include "graph/types.h"

namespace kelbrant::graph {

// A repeated batch gets the reply of its first application.
struct ApplyReply {
  uint64_t applied_index = 0;
  uint32_t effects_applied = 0;

  bool operator==(const ApplyReply&) const = default;
};

// The last log entry whose effects the transaction sees; 0 if there is none.
Result<uint64_t> read_applied_index_in_txn(const ShardView& at);

}  // namespace kelbrant::graph
