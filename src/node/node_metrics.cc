#include "node/node_metrics.h"

#include <chrono>
#include <concepts>
#include <initializer_list>
#include <optional>
#include <string_view>
#include <utility>

#include <fmt/format.h>

#include "base/build_info/build_info.h"
#include "base/clock.h"
#include "base/env.h"
#include "base/files/disk_health.h"
#include "base/text/ascii.h"
#include "base/text/text.h"
#include "exec/engine.h"
#include "graph/inspect/counts.h"
#include "index/vector/registry.h"
#include "inference/model/usage.h"
#include "node/group_store.h"
#include "raft/leadership.h"
#include "service/configuration/llm_usage.h"
#include "settings/registry.h"
#include "storage/budget.h"

namespace kelbrant::node {
namespace {

using std::chrono::steady_clock;

const steady_clock::time_point kProcessStart = steady_clock::now();

using Labels = std::vector<std::pair<std::string_view, std::string_view>>;

class Samples {
 public:
  explicit Samples(std::string text) : text_(std::move(text)) {}

  // The samples that follow belong to this family. Without any, it is left out.
  void begin(std::string_view name, std::string_view type, std::string_view help) {
    name_ = name;
    header_ = fmt::format("# HELP {} {}\n# TYPE {} {}\n", name, help, name, type);
  }

  void add(const Labels& labels, std::integral auto value) { add(labels, std::to_string(value)); }
  void add(const Labels& labels, double value) { add(labels, plain_float(value)); }

  std::string take() { return std::move(text_); }

 private:
  void add(const Labels& labels, const std::string& value) {
    text_ += std::exchange(header_, {});
    text_ += name_;
    char separator = '{';
    for (const auto& [name, label] : labels) {
      text_ += std::exchange(separator, ',');
      text_ += fmt::format("{}=\"{}\"", name, escape_label(label));
    }
    if (labels.size() > 0) text_ += '}';
    text_ += ' ' + value + '\n';
  }

  std::string text_;
  std::string_view name_;
  std::string header_;
};

std::optional<uint64_t> resident_bytes() {
  const auto status = storage::BudgetSources::of_process().file("/proc/self/status");
  if (!status) return std::nullopt;
  constexpr std::string_view kLine = "\nVmRSS:";
  const size_t at = status->find(kLine);
  if (at == std::string::npos) return std::nullopt;
  const auto words = split_words(std::string_view(*status).substr(at + kLine.size()));
  const auto kilobytes = words.empty() ? std::nullopt : parse_decimal(words.front());
  if (!kilobytes) return std::nullopt;
  return *kilobytes * 1024;
}

void add_process(Samples& page) {
  page.begin("kelbrant_build_info", "gauge", "Build identity of the running binary (constant 1).");
  page.add({{"version", build_info::version()},
            {"sha", build_info::revision()},
            {"built", build_info::time()}},
           1);
  page.begin("kelbrant_process_uptime_seconds", "gauge", "Seconds since this process started.");
  page.add({},
           std::chrono::floor<std::chrono::seconds>(steady_clock::now() - kProcessStart).count());
  page.begin("kelbrant_process_resident_memory_bytes", "gauge", "Resident set size (VmRSS).");
  if (const auto resident = resident_bytes()) page.add({}, *resident);

  const storage::MemoryBudget& memory = storage::MemoryBudget::global();
  page.begin("kelbrant_memory_ceiling_bytes", "gauge",
             "Detected (or overridden) memory ceiling for this process.");
  page.add({{"source", memory.source}}, memory.ceiling_bytes);
  page.begin("kelbrant_memory_budget_bytes", "gauge",
             "Node memory budget by internal allocation source.");
  page.add({{"source", "self_budget"}}, memory.budget_bytes);
  page.add({{"source", "memtable_pool"}}, memory.storage_bytes);
  const storage::CpuBudget& cpu = storage::CpuBudget::global();
  page.begin("kelbrant_cpu_budget_millis", "gauge",
             "CPU budget this node plans against, in millicores.");
  page.add({{"source", cpu.source}}, cpu.millis);
  page.begin("kelbrant_cpu_request_millis", "gauge",
             "CPU request (k8s Downward API CPU_REQUEST), in millicores.");
  page.add({}, cpu.request_millis);
}

void add_stores(Samples& page, const cluster::Coordinator& coordinator) {
  page.begin("kelbrant_damaged_files_total", "counter",
             "Files of stores that were not as they had been written.");
  page.add({}, damaged_files());
  page.begin("kelbrant_stores_made_anew_total", "counter",
             "Stores that this start has made anew, as a file was damaged.");
  page.add({}, stores_made_anew());
  struct Shard {
    std::string id;
    rivize::DbStats stats;
    uint64_t wal_syncs;
  };
  std::vector<Shard> shards;
  for (const auto& engine : coordinator.owner_shard_engines()) {
    shards.push_back({std::to_string(engine->shard()), engine->store().db_stats(),
                      engine->store().wal_sync_count()});
  }
  const auto family = [&](std::string_view name, std::string_view type, std::string_view help,
                          auto value) {
    page.begin(name, type, help);
    for (const Shard& shard : shards) page.add({{"shard", shard.id}}, value(shard));
  };
  family("kelbrant_store_bytes_total", "gauge", "On-disk SSTable bytes across every column family.",
         [](const Shard& shard) { return shard.stats.bytes; });
  family("kelbrant_store_sstables", "gauge", "Number of SSTable files.",
         [](const Shard& shard) { return shard.stats.tables; });
  family("kelbrant_store_column_families", "gauge", "Number of open column families.",
         [](const Shard& shard) { return shard.stats.column_families; });
  family("kelbrant_store_block_cache_hits_total", "counter", "rivize block-cache hits.",
         [](const Shard& shard) { return shard.stats.block_cache_hits; });
  family("kelbrant_store_block_cache_misses_total", "counter", "rivize block-cache misses.",
         [](const Shard& shard) { return shard.stats.block_cache_misses; });
  family("kelbrant_store_wal_syncs_total", "counter",
         "Successful physical WAL sync_data calls (all WALs; flat under SyncMode::None).",
         [](const Shard& shard) { return shard.wal_syncs; });
}

void add_groups(Samples& page, const cluster::Coordinator& coordinator) {
  const std::vector<raft::GroupStatus> groups = coordinator.raft_group_views();
  const auto family = [&](std::string_view name, std::string_view help, auto value) {
    page.begin(name, "gauge", help);
    for (const raft::GroupStatus& group : groups) {
      page.add({{"group", std::to_string(group.group)}}, value(group));
    }
  };
  using Group = raft::GroupStatus;
  family("kelbrant_raft_is_leader", "1 if this node leads the group, else 0.",
         [](const Group& group) { return group.is_leader ? 1 : 0; });
  family("kelbrant_raft_leader_id",
         "Node id this node last believed was the group leader (0 if none).",
         [](const Group& group) { return group.leader_id.value_or(0); });
  family("kelbrant_raft_term", "Last-observed raft term.",
         [](const Group& group) { return group.term; });
  family("kelbrant_raft_applied_index", "Highest log index applied to the state machine.",
         [](const Group& group) { return group.applied; });
  family("kelbrant_raft_committed_index", "Highest committed log index observed.",
         [](const Group& group) { return group.committed; });
  family("kelbrant_raft_last_log_index", "Highest log index accepted into this node's raft log.",
         [](const Group& group) { return group.last_log; });
}

// Quantiles as labels of one family.
void add_latency(Samples& page, std::vector<std::pair<std::string_view, std::string_view>> labels,
                 const auto& latency) {
  for (const auto& [quantile, value] :
       {std::pair("p50", latency.p50_ms), {"avg", latency.avg_ms}, {"max", latency.max_ms}}) {
    auto all = labels;
    all.emplace_back("quantile", quantile);
    page.add(all, value);
  }
}

void add_models(Samples& page, const inference::RoleRegistry& roles) {
  page.begin("kelbrant_llm_outage_seconds", "gauge",
             "For how long all calls to a model have failed; 0 while they succeed.");
  for (const auto& [id, profile] : roles.profiles()) {
    const auto outage = profile.health->outage();
    const int64_t us = outage ? Clock::system().now_us() - outage->since_us : 0;
    page.add({{"profile", id}}, us / 1'000'000);
  }
  page.begin("kelbrant_llm_latency_ms", "gauge",
             "Rolling-window LLM call latency (ms) by provider/model/role/kind and quantile.");
  for (const auto& [key, timing] : inference::LlmUsageRegistry::global().snapshot_timing()) {
    add_latency(page,
                {{"provider", key.provider},
                 {"model", key.model},
                 {"role", key.role},
                 {"kind", name_of(key.kind)}},
                timing);
  }
}

void add_vectors(Samples& page, const cluster::Coordinator& coordinator) {
  const auto sizes = [&](std::string_view name, std::string_view help, auto value) {
    page.begin(name, "gauge", help);
    for (const auto& engine : coordinator.owner_shard_engines()) {
      for (const index::HnswIndexSize& size : engine->vector_indexes().index_sizes()) {
        page.add(
            {{"shard", std::to_string(engine->shard())}, {"vkind", std::to_string(size.vkind)}},
            size.*value);
      }
    }
  };
  sizes("kelbrant_hnsw_nodes", "HNSW graph nodes per (shard, vkind), including tombstones.",
        &index::HnswIndexSize::node_count);
  sizes("kelbrant_hnsw_live_nodes", "Live (non-tombstoned) HNSW graph nodes per (shard, vkind).",
        &index::HnswIndexSize::live_count);

  std::vector<std::pair<std::string, index::HnswSearchStats>> searches;
  for (const auto& engine : coordinator.owner_shard_engines()) {
    if (const auto stats = engine->vector_indexes().search_stats()) {
      searches.emplace_back(std::to_string(engine->shard()), *stats);
    }
  }
  page.begin("kelbrant_vector_search_ms", "gauge",
             "Rolling-window HNSW search latency (ms) per shard and quantile.");
  for (const auto& [shard, stats] : searches) add_latency(page, {{"shard", shard}}, stats);
  page.begin("kelbrant_vector_searches_total", "counter",
             "HNSW searches since process start, per shard.");
  for (const auto& [shard, stats] : searches) page.add({{"shard", shard}}, stats.searches_total);
}

// The "resources.*" settings, which can only be set in the environment.
void add_settings(Samples& page) {
  page.begin("kelbrant_setting_info", "gauge",
             "Effective resources.* settings (value carried as a label; gauge is always 1).");
  for (const settings::SettingDef& row : settings::all_settings()) {
    if (!row.key.starts_with("resources.") || !row.env_var) continue;
    const auto value = env_text(row.env_var);
    if (value && !value->empty()) page.add({{"key", row.key}, {"value", *value}}, 1);
  }
}

// "facts_extracted"
std::string label_of(pb::EnrichState state) {
  constexpr std::string_view kPrefix = "ENRICH_STATE_";
  for (const wire::EnumValue& named : enum_values(state)) {
    if (named.number == std::to_underlying(state)) {
      return to_lower(named.full_name.substr(kPrefix.size()));
    }
  }
  return "unknown";
}

}  // namespace

NodeMetrics::NodeMetrics(std::shared_ptr<const cluster::Coordinator> coordinator,
                         std::shared_ptr<const inference::SharedRoleRegistry> roles)
    : coordinator_(std::move(coordinator)), roles_(std::move(roles)) {
  if (!coordinator_) return;
  for (const auto& engine : coordinator_->owner_shard_engines()) checkpoints_[engine->shard()];
}

// Empty if they cannot be read. This is a scan, so scrapers share it.
NodeMetrics::StateCounts NodeMetrics::count_checkpoints(const exec::Engine& engine) {
  const auto count = [&engine]() -> Result<StateCounts> {
    StateCounts counts;
    for (const auto& [state, rows] :
         TRY(graph::count_checkpoints_by_state(engine.store(), engine.shard()))) {
      counts[label_of(state)] += rows;
    }
    return counts;
  };
  return checkpoints_.at(engine.shard()).get(count).value_or(StateCounts());
}

std::string NodeMetrics::page() {
  Samples page(service::prometheus_text(inference::LlmUsageRegistry::global()));
  add_process(page);
  if (coordinator_) {
    add_stores(page, *coordinator_);
    add_groups(page, *coordinator_);
    page.begin("kelbrant_enrichment_queue_depth", "gauge",
               "Enrichment checkpoints in the queue, by shard and state.");
    for (const auto& engine : coordinator_->owner_shard_engines()) {
      for (const auto& [state, count] : count_checkpoints(*engine)) {
        page.add({{"shard", std::to_string(engine->shard())}, {"state", state}}, count);
      }
    }
  }
  add_models(page, roles_->snapshot());
  if (coordinator_) add_vectors(page, *coordinator_);
  add_settings(page);
  return page.take();
}

}  // namespace kelbrant::node
