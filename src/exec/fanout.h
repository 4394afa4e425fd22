// Merges the answers of several shards to the same read script.
//
//   for (const auto& engine : engines) {
//     answers.push_back(TRY(engine->execute_partial(*plan, params, options, memory)));
//   }
//   Table answer = TRY(merge_fanout(*plan, std::move(answers)));
//
// DISTINCT, ORDER BY, LIMIT and aggregates of the last RETURN hold for all shards together. An
// aggregate that cannot be merged from those of each shard, such as avg(), is an error, and so is
// any aggregate in a WITH. The DISTINCT and LIMIT of a WITH hold for each shard alone.

#pragma once

#include <stop_token>
#include <vector>

#include "cypher/planner.h"
#include "exec/engine_error.h"
#include "exec/ops/execute.h"

namespace kelbrant::exec {

// The answer of one shard. All statements run in one transaction; the last one gives the rows.
Result<PartialTable> execute_partial(const cypher::Plan& plan, ExecContext& context);

// Without an ORDER BY, rows come in the order of `shards`. Fails once `caller` is stopped.
EngineResult<Table> merge_fanout(const cypher::Plan& plan, std::vector<PartialTable> shards,
                                 const std::stop_token& caller = {});

}  // namespace kelbrant::exec
