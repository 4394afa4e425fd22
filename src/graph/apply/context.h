// The state that the effects of one batch share while they are applied, in order, in one
// transaction. All handlers take it as their first argument. Nothing here comes from a clock, a
// random source or a setting of this node: every replica must write the same bytes.

#pragma once

#include <cstdint>
#include <unordered_set>

#include "graph/apply/budget.h"
#include "graph/apply/edges/incidence_memory.h"
#include "graph/text/tokenizer.h"
#include "graph/types.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

struct ApplyContext {
  rivize::Txn& txn;
  const Store& store;
  const uint32_t shard;

  const pb::WriteOrigin write_origin;
  const uint64_t log_index;  // of the batch; keys of `v_log` begin with it
  const Tokenizer& tokenizer;

  // Nodes whose incidence summaries were checked by earlier batches or preflight checks.
  IncidenceMemory& verified;

  // Nodes whose incidence summaries this batch has checked.
  std::unordered_set<Uuid16> checked_summaries{};

  // New edges of which this batch has found no row left behind.
  std::unordered_set<Uuid16> checked_new_edges{};

  ApplyBudget budget{};
  uint64_t vector_ops = 0;  // so far, in this batch
};

}  // namespace kelbrant::graph
