#include "cluster/cypher_fanout.h"

#include <utility>
#include <vector>

#include "exec/fanout.h"
#include "exec/outcome.h"

namespace kelbrant::cluster {

Result<exec::ExecOutcome> cypher_fanout(std::span<const std::shared_ptr<exec::Engine>> shards,
                                        const cypher::Plan& plan, const exec::Params& params,
                                        exec::ScriptOptions options) {
  options.consistency = exec::ReadConsistency::as_it_is();
  if (!exec::reads_graph(plan)) return shards.front()->execute(plan, params, options);
  exec::QueryMemory memory(options.account);
  std::vector<exec::PartialTable> answers;
  answers.reserve(shards.size());
  for (const auto& engine : shards) {
    answers.push_back(TRY(engine->execute_partial(plan, params, options, memory)));
  }
  exec::Table merged = TRY(exec::merge_fanout(plan, std::move(answers), options.stop));
  return exec::ExecOutcome{.columns = std::move(merged.columns),
                           .rows = std::move(merged.rows),
                           .memory = std::move(memory)};
}

}  // namespace kelbrant::cluster
