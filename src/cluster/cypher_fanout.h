// Runs a read-only Cypher script on several shards as if they were one. There is no common
// snapshot: each shard answers from this node's replica, which may be behind the shard's leader.

#pragma once

#include <memory>
#include <span>

#include "cypher/planner.h"
#include "exec/engine.h"
#include "exec/outcome.h"

namespace kelbrant::cluster {

// Fails at the first error of a shard, if the script writes, or if its answers cannot be merged
// (exec/fanout.h). Ignores `options.consistency`.
Result<exec::ExecOutcome> cypher_fanout(std::span<const std::shared_ptr<exec::Engine>> shards,
                                        const cypher::Plan& plan, const exec::Params& params,
                                        exec::ScriptOptions options);

}  // namespace kelbrant::cluster
