// Merges the answers of several shards to the same read script.
//
//   for (const auto& engine : engines) {
//     answers.push_back(TRY(engine->execute_partial(*plan, params, options, memory)));
//   }
//   Table answer = TRY(merge_fanout(*plan, std::move(answers)));
//
// DISTINCT, ORDER BY, LIMIT and aggregates of the last RETURN hold for all shards together. What
// cannot be merged from the answers of each shard is an error: some aggregates, such as avg(), what
// would hold for each shard alone, such as the LIMIT of a WITH, and patterns that are not
// connected, as their elements may lie on different shards. After the ORDER BY of a WITH, the rows
// come shard by shard.

#pragma once

#include <stop_token>
#include <vector>

#include "cypher/planner.h"
#include "exec/error.h"
#include "exec/ops/execute.h"

namespace kelbrant::exec {

// Whether the answer depends on what is stored. If not, any one shard has all of it.
bool reads_graph(const cypher::Plan& plan);

// The answer of one shard. All statements run in one transaction; the last one gives the rows.
Result<PartialTable> execute_partial(const cypher::Plan& plan, ExecContext& context);

// Without an ORDER BY, rows come in the order of `shards`. Fails once `caller` is stopped.
Result<Table> merge_fanout(const cypher::Plan& plan, std::vector<PartialTable> shards,
                           const std::stop_token& caller = {});

}  // namespace kelbrant::exec
