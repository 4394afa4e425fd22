// What a shard holds, and what a wipe would take from it, in numbers. Each call counts in one view
// and scans whole families: this is for operators and schedulers, not for the path of a request.

#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/effects.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// By the name of a family or a group.
using Counts = std::map<std::string, uint64_t, std::less<>>;

Result<uint64_t> count_prefix(const Store& store, Cf family, ByteView prefix);

// The rows of each family that holds what the shard remembers; its bookkeeping is left out.
Result<Counts> count_all_cf_rows(const Store& store, uint32_t shard);

Result<uint64_t> count_subscriptions(const Store& store, uint32_t shard);

// The episodes of a group that wait for enrichment (graph/queues/pending.h). Reads only their rows.
Result<uint64_t> count_pending_episodes(const Store& store, uint32_t shard,
                                        std::string_view group_id);

struct MemoryCounts {
  uint64_t turns = 0;
  uint64_t waiting = 0;  // of the turns, for enrichment
  uint64_t failed = 0;   // of the turns
  uint64_t facts = 0;
  std::string failed_group;  // that of one of the failed turns

  bool operator==(const MemoryCounts&) const = default;
};

Result<MemoryCounts> count_memory(const Store& store, uint32_t shard);

// The enrichment checkpoints in each state, without those of turns that are not to be enriched.
Result<std::map<pb::EnrichState, uint64_t>> count_checkpoints_by_state(const Store& store,
                                                                       uint32_t shard);

// The nodes, or the edges, of each group. Those that have none are not counted.
Result<Counts> list_group_element_counts(const Store& store, uint32_t shard);
Result<Counts> list_group_edge_counts(const Store& store, uint32_t shard);

// The rows that wiping a group, or one category of its data, covers in each family. An empty
// `group_id` stands for every group of the shard.
Result<Counts> wipe_group_counts(const Store& store, uint32_t shard, std::string_view group_id);
Result<Counts> wipe_data_counts(const Store& store, uint32_t shard, pb::WipeCategory category,
                                std::string_view group_id);

}  // namespace kelbrant::graph
