// The records of an installed pack as other nodes and forks read them: with the names of their
// labels and types, because the ids are valid only in their own shard.

#pragma once

#include <cstdint>

#include "base/function_ref.h"
#include "edge/status.h"
#include "exec/engine.h"
#include "wire/pb/raft.h"

namespace kelbrant::pack {

// Passes the records of one snapshot to `take`: the nodes, then the edges, each in the order of
// their uuids. Fails unless there are as many as the request expects.
using TakeSourceRecord = FunctionRef<edge::Result<>(const pb::PackSourceRecord& record)>;
edge::Result<> scan_pack_source(const exec::Engine& engine, const pb::PackSourceReadReq& request,
                                TakeSourceRecord take);

// Adds the record's size to `bytes`. Fails if the record or the sum is too large.
edge::Result<> charge_pack_source_record(uint64_t& bytes, const pb::PackSourceRecord& record,
                                         uint64_t max_bytes);

}  // namespace kelbrant::pack
