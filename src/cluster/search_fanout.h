// A search over several shards, as if they were one. The shards first exchange how common the words
// of the query are, so that all score alike; each finds its own candidates; and all candidates are
// ranked together.
//
// It leaves out what needs the graph of a single shard: clue expansion, the organizer, the
// adjustments by age and use, and the context of results.

#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <tuple>
#include <vector>

#include "base/threads/mutex.h"
#include "exec/engine.h"
#include "exec/search/context.h"
#include "exec/search/legs.h"
#include "exec/search/pipeline.h"
#include "exec/value.h"
#include "wire/pb/search.h"

namespace kelbrant::cluster {

using Engines = std::span<const std::shared_ptr<exec::Engine>>;

// A result with its record: a node or an edge.
struct HydratedResult {
  uint32_t shard = 0;
  pb::ScoredResult result;
  exec::NodeRef node;
  exec::EdgeRef edge;
  bool is_procedure = false;  // by the names of its shard
};

// Any number of threads share one.
class SearchFanout {
 public:
  // The consistency among the options is not used: each shard answers as it is.
  Result<exec::search::SearchOutcome> search(Engines shards, const pb::SearchRequest& request,
                                             const exec::SearchOptions& options);

  // For callers who choose among the results themselves. Each leg of each shard gives at most
  // `leg_limit` candidates.
  Result<std::vector<HydratedResult>> search_hydrated(Engines shards,
                                                      const pb::SearchRequest& request,
                                                      const exec::SearchOptions& options,
                                                      uint64_t leg_limit = exec::search::kLegLimit);

 private:
  using Contexts = std::vector<exec::search::SearchContext>;
  using Statistics = std::shared_ptr<const exec::search::GlobalBm25>;
  using Instant = std::chrono::steady_clock::time_point;

  // The key of `answers_`: the shards, the fields, the terms, and the caller's access scope.
  using Question = std::tuple<std::vector<uint32_t>, std::vector<uint8_t>, std::vector<std::string>,
                              graph::AclScope>;
  struct Answer {
    Instant asked_at;
    Statistics statistics;
  };

  // The BM25 statistics of all shards together. Null for a single shard or a search without BM25.
  Result<Statistics> exchange(Contexts& shards, const pb::SearchRequest& request,
                              const exec::SearchOptions& options) EXCLUDES(mutex_);

  Mutex mutex_;
  std::map<Question, Answer> answers_ GUARDED_BY(mutex_);  // of the last second
};

}  // namespace kelbrant::cluster
