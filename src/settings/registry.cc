#include "settings/registry.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

namespace kelbrant::settings {
namespace {

using enum SettingCategory;
using enum SettingScope;
using enum SettingValueType;

constexpr bool kEditable = true;
constexpr std::string_view kConsistencies[] = {"leader", "linearizable", "stale_ok"};
constexpr std::string_view kStructuredModes[] = {"default", "json_schema", "json_object"};
constexpr std::string_view kClueStyles[] = {"questions", "evidence", "both"};

constexpr SettingDef kSettings[] = {
    {"resources.memory_limit_bytes", kCluster, kBytes, kNodeLocalStartup, "", "MEM_LIMIT",
     "Container memory limit seen by the node; preferred source of the memory ceiling"},
    {"resources.memory_request_bytes", kCluster, kBytes, kNodeLocalStartup, "", "MEM_REQUEST",
     "Container memory request; informational"},
    {"resources.cpu_limit_millis", kCluster, kCount, kNodeLocalStartup, "", "CPU_LIMIT",
     "Container CPU limit in millicores; sizes the runtime worker pool"},
    {"resources.cpu_request_millis", kCluster, kCount, kNodeLocalStartup, "", "CPU_REQUEST",
     "Container CPU request in millicores; fallback CPU budget"},
    {"resources.memory_budget_bytes", kCluster, kBytes, kNodeLocalStartup, "",
     "KELBRANT_MEMORY_BUDGET_BYTES", "Explicit memory ceiling; empty means detect"},
    {"resources.memory_budget_fraction", kCluster, kString, kNodeLocalStartup, "",
     "KELBRANT_MEMORY_BUDGET_FRACTION",
     "Share of the ceiling the node budgets for itself; empty means 0.6"},
    {"resources.cpu_budget_millis", kCluster, kCount, kNodeLocalStartup, "",
     "KELBRANT_CPU_BUDGET_MILLIS", "Explicit CPU budget in millicores; empty means detect"},
    {"cluster.data_dir", kCluster, kString, kNodeLocalStartup, "", nullptr,
     "Store directory (--data-dir)"},
    {"cluster.listen", kCluster, kAddr, kNodeLocalStartup, "", nullptr,
     "gRPC listen address (--listen)"},
    {"cluster.node_id", kCluster, kString, kNodeLocalStartup, "", nullptr,
     "Raft node id; unset means single node (--node-id)"},
    {"cluster.owner_shards", kCluster, kCount, kNodeLocalStartup, "0", nullptr,
     "Owner shards placed at bootstrap; 0 means 1 (--owner-shards)"},
    {"cluster.meta_members", kCluster, kString, kNodeLocalStartup, "", nullptr,
     "Meta-group membership; empty means static routing (--meta-members)"},
    {"cluster.custodian_pubkey", kCluster, kString, kNodeLocalStartup, "", nullptr,
     "Ed25519 trust anchor of the UCAN gate; unset means gate off (--custodian-pubkey)"},
    {"cluster.auto_balance", kCluster, kBool, kNodeLocalStartup, "true", nullptr,
     "Whether the meta-leader autobalancer runs (--no-auto-balance)"},
    {"cluster.ui_listen", kCluster, kAddr, kNodeLocalStartup, "0.0.0.0:8080", nullptr,
     "Admin console address (--ui-listen)"},
    {"cluster.ui_enabled", kCluster, kBool, kNodeLocalStartup, "true", nullptr,
     "Whether the admin console is served (--no-ui)"},
    {"server.load.report_interval_ms", kServer, kDurationMs, kClusterWide, "10000", nullptr,
     "How often each owner shard reports its load to the meta autobalancer", kEditable, 500,
     600000},
    {"server.balancer.interval_ms", kServer, kDurationMs, kClusterWide, "10000", nullptr,
     "Autobalancer decision-loop cadence (display only)"},
    {"server.backpressure.max_inflight", kServer, kCount, kClusterWide, "1024", nullptr,
     "In-flight proposals per shard before back-pressure"},
    {"server.backpressure.lag_threshold", kServer, kCount, kClusterWide, "4096", nullptr,
     "Applied-index lag (entries) at which a shard sheds load"},
    {"server.backpressure.retry_after_ms", kServer, kDurationMs, kClusterWide, "50", nullptr,
     "Retry-after hint returned on back-pressure"},
    {"server.search.stale_max_lag_ms", kServer, kDurationMs, kCompileTime, "500", nullptr,
     "Freshness budget of the search fan-out's stale reads"},
    {"read.default_consistency", kServer, kEnum, kCompileTime, "leader", nullptr,
     "Read consistency when a request names none", false, std::nullopt, std::nullopt,
     kConsistencies},
    {"llm.request_timeout_secs", kServer, kDurationSecs, kClusterWide, "0",
     "KELBRANT_LLM_TIMEOUT_SECS",
     "Timeout of remote LLM calls, applied to the next call; 0 means the boot default (the "
     "variable, else 120)",
     kEditable, 0, 3600},
    {"llm.structured_mode", kServer, kEnum, kClusterWide, "default", "KELBRANT_LLM_STRUCTURED_MODE",
     "How structured LLM calls constrain output; by default as at the start (else json_schema)",
     kEditable, std::nullopt, std::nullopt, kStructuredModes},
    {"debug_log.enabled", kServer, kBool, kClusterWide, "false", nullptr,
     "Capture debug events into the node's debug log", kEditable},
    {"debug_log.max_events", kServer, kCount, kClusterWide, "100000", nullptr,
     "Most debug events kept per node", kEditable, 100, 10000000},
    {"debug_log.retention_secs", kServer, kDurationSecs, kClusterWide, "86400", nullptr,
     "Oldest debug event age kept per node; 0 means no age bound", kEditable, 0, 31536000},
    {"split.quiesce.poll_ms", kServer, kDurationMs, kNodeLocalStartup, "20",
     "KELBRANT_SPLIT_QUIESCE_POLL_MS", "Poll interval of the shard-split quiesce barrier"},
    {"split.quiesce.confirm", kServer, kCount, kNodeLocalStartup, "5",
     "KELBRANT_SPLIT_QUIESCE_CONFIRM", "Consecutive confirming polls before quiescence"},
    {"split.quiesce.max_ms", kServer, kDurationMs, kNodeLocalStartup, "30000",
     "KELBRANT_SPLIT_QUIESCE_MAX_MS", "Longest wait of the quiesce barrier"},
    {"raft.election.min_ms", kRaft, kDurationMs, kCompileTime, "1000", nullptr,
     "Lower bound of the randomized election timeout"},
    {"raft.election.max_ms", kRaft, kDurationMs, kCompileTime, "2000", nullptr,
     "Upper bound of the randomized election timeout"},
    {"raft.heartbeat_ms", kRaft, kDurationMs, kCompileTime, "200", nullptr,
     "Leader heartbeat interval"},
    {"raft.snapshot_chunk_bytes", kRaft, kBytes, kCompileTime, "65536", nullptr,
     "Snapshot streaming chunk size"},
    {"storage.data_sync_interval_ms", kStorage, kDurationMs, kNodeLocalStartup, "200", nullptr,
     "Data-store fsync cadence in interval mode, fixed at open"},
    {"storage.snapshot_batch", kStorage, kCount, kCompileTime, "10000", nullptr,
     "Rows per batch when spooling a shard snapshot"},
    {"index.hnsw.m", kIndex, kCount, kCompileTime, "16", nullptr, "HNSW out-degree"},
    {"index.hnsw.m_max0", kIndex, kCount, kCompileTime, "32", nullptr,
     "HNSW ground-layer maximum degree"},
    {"index.hnsw.ef_construction", kIndex, kCount, kCompileTime, "200", nullptr,
     "HNSW build-time candidate-list width"},
    {"index.hnsw.tombstone_rebuild_ratio", kIndex, kRatio, kCompileTime, "0.2", nullptr,
     "Tombstone share that triggers an HNSW rebuild"},
    {"search.bm25_cache_ttl_ms", kSearch, kDurationMs, kCompileTime, "1000", nullptr,
     "Lifetime of the global BM25 IDF cache"},
    {"search.default_alpha", kSearch, kRatio, kCompileTime, "0.7", nullptr,
     "Default dense/sparse fusion weight"},
    {"search.default_top_k", kSearch, kCount, kCompileTime, "16", nullptr, "Default result count"},
    {"search.max_hops", kSearch, kCount, kCompileTime, "6", nullptr,
     "Default graph-expansion hop budget"},
    {"search.pas_default_injections", kSearch, kCount, kCompileTime, "8", nullptr,
     "Predictive-activation injections per query"},
    {"search.pas_max_injections", kSearch, kCount, kCompileTime, "20", nullptr,
     "Ceiling on predictive-activation injections"},
    {"authz.possession.challenge_ttl_us", kAuthz, kDurationUs, kClusterWide, "60000000", nullptr,
     "Lifetime of a possession-proof challenge", kEditable, 1000000, 3600000000},
    {"memory.grant_ttl_secs", kAuthz, kDurationSecs, kClusterWide, "2592000", nullptr,
     "Lifetime of a grant delegation minted by a possession proof", kEditable, 3600, 31536000},
    {"authz.possession.rate_capacity", kAuthz, kCount, kClusterWide, "60", nullptr,
     "Per-caller possession-attempt rate-limiter capacity, built at start"},
    {"authz.possession.entropy_floor_bytes", kAuthz, kBytes, kCompileTime, "4096", nullptr,
     "Smallest body that earns a shared content subject"},
    {"authz.ucan.clock_skew_ms", kAuthz, kDurationMs, kCompileTime, "60000", nullptr,
     "Tolerated clock skew of UCAN validity windows"},
    {"retrieval.clue.enabled", kSearch, kBool, kClusterWide, "true", nullptr,
     "Master gate of the CLUE expansion", kEditable},
    {"retrieval.clue.intents", kSearch, kString, kClusterWide, "community,generation", nullptr,
     "Router intents that enable clue expansion: comma-separated subset of fact_lookup, multi_hop, "
     "community, generation, or all; unrecognized text falls back to the default set",
     kEditable},
    {"retrieval.clue.max_clues", kSearch, kCount, kClusterWide, "3", nullptr,
     "Clues generated per request", kEditable, 1, 5},
    {"retrieval.clue.style", kSearch, kEnum, kClusterWide, "both", nullptr,
     "Clue shape the generation prompt asks for", kEditable, std::nullopt, std::nullopt,
     kClueStyles},
    {"retrieval.clue.conditioning_budget_tokens", kSearch, kCount, kClusterWide, "1536", nullptr,
     "Token budget of the memory digest that conditions clue generation", kEditable, 256, 8192},
    {"retrieval.clue.cache_ttl_s", kSearch, kDurationSecs, kClusterWide, "300", nullptr,
     "Lifetime of the node-local clue cache; 0 disables it", kEditable, 0, 3600},
    {"retrieval.ppr.enabled", kSearch, kBool, kClusterWide, "true", nullptr,
     "Master gate of the Personalized-PageRank leg", kEditable},
    {"retrieval.ppr.damping", kSearch, kRatio, kClusterWide, "0.85", nullptr,
     "Damping factor; the reader clamps it to 0..0.999", kEditable},
    {"retrieval.ppr.max_iters", kSearch, kCount, kClusterWide, "50", nullptr,
     "Power-iteration cap per run", kEditable, 5, 200},
    {"retrieval.ppr.tolerance", kSearch, kRatio, kClusterWide, "0.000001", nullptr,
     "L1 convergence tolerance", kEditable},
    {"retrieval.ppr.node_cap", kSearch, kCount, kClusterWide, "20000", nullptr,
     "Working-subgraph node cap", kEditable, 100, 1000000},
    {"retrieval.ppr.seed_top_k", kSearch, kCount, kClusterWide, "16", nullptr,
     "Similarity-derived seed count when no seeds are given", kEditable, 1, 128},
    {"retrieval.ppr.hebbian_edge_alpha", kSearch, kRatio, kClusterWide, "1", nullptr,
     "Hebbian scaling of transition weights (weight = 1 + hebbian × alpha; the reader floors it at "
     "0)",
     kEditable},
    {"dream.default_budget", kDream, kCount, kClusterWide, "500000", nullptr,
     "Dream token budget of a group without a policy; 0 means only explicitly funded groups dream",
     kEditable},
    {"dream.retry.max_attempts", kDream, kCount, kClusterWide, "5", nullptr,
     "Attempts before a failing dream job is parked"},
    {"dream.retry.base_backoff_us", kDream, kDurationUs, kClusterWide, "1000000", nullptr,
     "Base retry backoff, doubling per attempt"},
    {"dream.retry.max_backoff_us", kDream, kDurationUs, kClusterWide, "60000000", nullptr,
     "Cap on one retry backoff"},
    {"dream.lease_ttl_us", kDream, kDurationUs, kClusterWide, "30000000", nullptr,
     "Lease a dream worker holds on a job"},
    {"dream.scheduler.min_episodes", kDream, kCount, kClusterWide, "20", nullptr,
     "Episodes a group needs before consolidation"},
    {"dream.scheduler.orphan_ratio_threshold", kDream, kRatio, kClusterWide, "0.5", nullptr,
     "Orphan-node share that triggers consolidation"},
    {"dream.scheduler.consolidation_window_us", kDream, kDurationUs, kClusterWide, "21600000000",
     nullptr, "Look-back window of a consolidation pass"},
    {"enrich.retry.max_attempts", kEnrich, kCount, kClusterWide, "5", nullptr,
     "Attempts for a failing enrichment job"},
    {"enrich.retry.base_backoff_us", kEnrich, kDurationUs, kClusterWide, "1000000", nullptr,
     "Base enrichment retry backoff"},
    {"enrich.retry.max_backoff_us", kEnrich, kDurationUs, kClusterWide, "60000000", nullptr,
     "Cap on one enrichment retry backoff"},
    {"enrich.lease_ttl_us", kEnrich, kDurationUs, kClusterWide, "30000000", nullptr,
     "Lease an enrichment worker holds on a job"},
    {"enrich.association_cap", kEnrich, kCount, kClusterWide, "10", nullptr,
     "Associations self-organization draws per entity"},
    {"enrich.propagation_max_hops", kEnrich, kCount, kClusterWide, "2", nullptr,
     "Hops temporal invalidation propagates"},
    {"adaptive.attention_half_life_us", kAdaptive, kDurationUs, kClusterWide, "300000000", nullptr,
     "Half-life of an item's attention weight"},
    {"adaptive.session_attention_capacity", kAdaptive, kCount, kClusterWide, "64", nullptr,
     "Working-memory attention cut and session cache size"},
    {"adaptive.drift_sweep_interval_secs", kAdaptive, kDurationSecs, kClusterWide, "30", nullptr,
     "Cadence of the trigger drift sweep"},
    {"adaptive.fusion_lr", kAdaptive, kRatio, kClusterWide, "0.08", nullptr,
     "Learned-fusion learning rate"},
    {"adaptive.trigger_threshold", kAdaptive, kRatio, kClusterWide, "0.8", nullptr,
     "Default semantic-trigger firing threshold"},
    {"infer.default_model", kInference, kString, kClusterWide, "claude-opus-4-8", nullptr,
     "Default model id of a new inference profile"},
    {"infer.default_max_tokens", kInference, kCount, kClusterWide, "4096", nullptr,
     "Default maximum output tokens"},
    {"infer.http_timeout_secs", kInference, kDurationSecs, kClusterWide, "120", nullptr,
     "HTTP timeout of an LLM backend call"},
    {"graph.dedup_ttl_us", kGraph, kDurationUs, kCompileTime, "86400000000", nullptr,
     "Retention window of a request-id dedup entry"},
    {"graph.hebbian_ltp_threshold", kGraph, kCount, kCompileTime, "5", nullptr,
     "Co-activation count that potentiates a Hebbian edge"},
    {"graph.tree_depth_cap", kGraph, kCount, kCompileTime, "20", nullptr,
     "Deepest level of an ordered tree memory"},
};

}  // namespace

std::span<const SettingDef> all_settings() { return kSettings; }

const SettingDef* find_setting(std::string_view key) {
  const auto* const row = std::ranges::find(kSettings, key, &SettingDef::key);
  return row == std::end(kSettings) ? nullptr : row;
}

std::string_view token(SettingValueType type) {
  constexpr std::string_view kTokens[] = {"duration_ms", "duration_us", "duration_secs", "count",
                                          "ratio",       "bool",        "enum",          "bytes",
                                          "string",      "addr"};
  return kTokens[std::to_underlying(type)];
}

std::string_view token(SettingScope scope) {
  constexpr std::string_view kTokens[] = {"cluster_wide", "node_local_runtime",
                                          "node_local_startup", "compile_time"};
  return kTokens[std::to_underlying(scope)];
}

std::string_view token(SettingCategory category) {
  constexpr std::string_view kTokens[] = {
      "Cluster",          "Server", "Raft",         "Storage",       "Index",
      "Search",           "Authz",  "Memory/Dream", "Memory/Enrich", "Memory/Adaptive",
      "Memory/Inference", "Graph"};
  return kTokens[std::to_underlying(category)];
}

std::string_view unit(SettingValueType type) {
  if (type == kDurationMs) return "ms";
  if (type == kDurationUs) return "us";
  if (type == kDurationSecs) return "s";
  if (type == kBytes) return "bytes";
  return "";
}

std::string rendered_constraints(const SettingDef& row) {
  if (row.value_type == kEnum) return fmt::format("{}", fmt::join(row.variants, "|"));
  if (row.min && row.max) return fmt::format("min={},max={}", *row.min, *row.max);
  if (row.min) return fmt::format("min={}", *row.min);
  if (row.max) return fmt::format("max={}", *row.max);
  return "";
}

}  // namespace kelbrant::settings
