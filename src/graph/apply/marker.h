// The applied marker: the last entry of its group's log that a shard holds the effects of. It is
// written in the same transaction as those effects, so a crash never parts the two.

#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "graph/error.h"
#include "graph/types.h"
#include "rivize/txn.h"
#include "wire/pb/raft.h"

namespace kelbrant::graph {

struct AppliedMarker {
  static AppliedMarker of_entry(uint64_t index, uint64_t term);

  uint64_t index = 0;
  Bytes log_id;                          // an encoded `StoredLogId`
  std::optional<Bytes> membership = {};  // who belongs to the group; absent leaves the stored one
};

Result<> write_applied_marker(const ShardView& at, const AppliedMarker& marker);

// The marker alone, in a transaction of its own.
Result<> advance_applied_marker(const Store& store, uint32_t shard, const AppliedMarker& marker);

// 0 if nothing has been applied, and while a snapshot is being installed.
Result<uint64_t> read_applied_index(const Store& store, uint32_t shard);

// The applied index with the term of its log id.
Result<pb::StoredLogId> read_applied_log_id(const Store& store, uint32_t shard);

// As it was last written; empty if it never was.
Result<Bytes> read_membership(const Store& store, uint32_t shard);

}  // namespace kelbrant::graph
