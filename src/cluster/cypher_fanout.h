// A Cypher script that reads, run on several shards as if they were one. Each answers from its own
// moment, and may be behind its leader.

#pragma once

#include <memory>
#include <span>

#include "cypher/planner.h"
#include "exec/engine.h"
#include "exec/outcome.h"

namespace kelbrant::cluster {

// The first error ends it. The consistency among the options is not used: each shard answers as it
// is here. A script that writes fails, as does one whose answers cannot be merged (exec/fanout.h).
exec::EngineResult<exec::ExecOutcome> cypher_fanout(
    std::span<const std::shared_ptr<exec::Engine>> shards, const cypher::Plan& plan,
    const exec::Params& params, exec::ScriptOptions options);

}  // namespace kelbrant::cluster
