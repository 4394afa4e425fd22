// The fixed texts of what can be wrong with the graph's rows, and with a batch that would change
// them. A fault of the batch is `kRejected` or `kResourceExhausted`: every replica rejects it
// alike. All else is the fault of this node's disk or data, and a state machine that met it would
// have to stop.

#pragma once

#include <cstdint>
#include <string_view>

#include "base/result.h"

namespace kelbrant::graph {

constexpr bool is_fault_of_batch(Error::Code code) {
  return code == Error::kRejected || code == Error::kResourceExhausted;
}

// Of stored data.
Error malformed(std::string_view what);
Error upgrade_required(std::string_view layout);

// Of a batch.
Error shard_mismatch(uint32_t expected, uint32_t found);
Error endpoint_missing(std::string_view which);
Error empty_effect();
Error unknown_write_origin(int32_t origin);
Error privileged_write_origin(int32_t origin);
Error immutable_pack_record();
Error invalid_batch(std::string_view what);
Error resource_limit(std::string_view counter);
Error too_large_write();

}  // namespace kelbrant::graph
