// One answer to a reading script that several shards have run.
//
//   for (const auto& engine : engines) {
//     answers.push_back(TRY(engine->execute_partial(*plan, params, options, memory)));
//   }
//   Table answer = TRY(merge_fanout(*plan, std::move(answers)));
//
// What the last RETURN asks for holds for all shards together: DISTINCT, ORDER BY and LIMIT, and
// the aggregates that can be had from those of each shard. The other aggregates are refused, and so
// is one in a WITH; its DISTINCT and LIMIT hold for each shard alone.

#pragma once

#include <stop_token>
#include <vector>

#include "cypher/planner.h"
#include "exec/engine_error.h"
#include "exec/ops/execute.h"

namespace kelbrant::exec {

// The answer of one shard. All statements run, in one view of the shard; the last one's rows count.
Result<PartialTable> execute_partial(const cypher::Plan& plan, ExecContext& context);

// The shards' answers are in the order in which rows without an ORDER BY shall come. Fails once the
// caller, whose token this is, has left.
EngineResult<Table> merge_fanout(const cypher::Plan& plan, std::vector<PartialTable> shards,
                                 const std::stop_token& caller = {});

}  // namespace kelbrant::exec
