// The one declaration of every setting: its key, its value, how another can be given, and what it
// is. The section says under which heading clients see it, and the key's ending in what unit the
// value is (registry.h).
//
// Code reads a value by its key. A key that is not declared here does not compile, and neither does
// one of another type:
//
//   constant("graph.dedup_ttl_us")                   what is built in
//   startup_number("raft.heartbeat_ms")              what this node was started with (startup.h)
//   resolver.get_u64("retrieval.clue.max_clues")     what holds now (resolver.h)

#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <string_view>

#include "settings/registry.h"

namespace kelbrant::settings {

namespace catalog {

inline constexpr std::string_view kConsistencies[] = {"leader", "linearizable", "stale_ok"};
inline constexpr std::string_view kStructuredModes[] = {"default", "json_schema", "json_object"};
inline constexpr std::string_view kClueStyles[] = {"questions", "evidence", "both"};
inline constexpr std::string_view kTlsModes[] = {"off", "auto", "manual"};
inline constexpr std::string_view kRaftSyncModes[] = {"full", "interval"};
inline constexpr std::string_view kSchedules[] = {"stream", "batch"};

// What turns on a switch that nobody should turn on by chance.
inline constexpr std::string_view kYes[] = {"1", "true", "yes"};
inline constexpr std::string_view kYesInCapitalsToo[] = {"1", "true", "True", "TRUE"};

// Built in, and so the same on all nodes of a cluster.
inline constexpr Given kOfCluster{.scope = "cluster_wide"};

inline constexpr SettingDef kSettings[] = {
    {"cluster.data_dir", "", Given{.serve_flag = "--data-dir"},
     "On-disk store directory for this node. Required; fixed for the process lifetime."},
    {"cluster.listen", "", Given{.serve_flag = "--listen"},
     "Address the gRPC service binds. Required. Changing it means a restart."},
    {"cluster.node_id", "", Given{.env_var = "KELBRANT_NODE_ID", .serve_flag = "--node-id"},
     "This node's raft node id. Unset runs the single-node path; in a StatefulSet it comes from "
     "the pod-index label. Must appear in cluster.peers."},
    {"cluster.peers", "", Given{.env_var = "KELBRANT_PEERS", .serve_flag = "--peers"},
     "Cluster membership as id=addr,id=addr,... . Empty runs single-node. A non-empty value takes "
     "the real cluster path (not the self-hosted single-node default)."},
    {"cluster.meta_members", "",
     Given{.env_var = "KELBRANT_META_MEMBERS", .serve_flag = "--meta-members"},
     "Meta group (group 0) membership as id,id,... . Empty with peers set defaults to the full "
     "peer set (a peered cluster always wants a meta group over its members)."},
    {"cluster.owner_shards", "0", Given{.serve_flag = "--owner-shards"},
     "Number of owner shards to place at bootstrap. 0 is treated as 1, or with peers as one for "
     "each of them."},
    {"cluster.custodian_pubkey", "", Given{.serve_flag = "--custodian-pubkey"},
     "Ed25519 anchor (64 hex digits) for the UCAN proof-of-access gate. Unset leaves the gate OFF. "
     "This is a public key, not a secret."},
    {"cluster.ui_listen", "0.0.0.0:8080", Given{.serve_flag = "--ui-listen"},
     "Address the embedded admin UI binds. --no-ui disables UI serving entirely."},
    {"cluster.ui_enabled", "true", Given{.serve_flag = "--no-ui"},
     "Whether the embedded admin UI is served. --no-ui sets this false."},
    {"cluster.auto_balance", "true", Given{.serve_flag = "--no-auto-balance"},
     "Whether the meta-leader autobalancer places and splits shards automatically. "
     "--no-auto-balance opts out (guardrails stay). A split is only planned: no node carries it "
     "out."},
    {"cluster.tls_mode", "off", Given{.serve_flag = "--tls", .variants = kTlsModes},
     "Inter-node transport security. 'off' is plaintext; 'auto' mints its own certs "
     "(--tls-accept-first / --tls-san); 'manual' takes --tls-cert/--tls-key/--tls-ca."},
    {"resources.memory_limit_bytes", "", Given{.env_var = "MEM_LIMIT"},
     "Container memory limit seen by the node; preferred source of the memory ceiling"},
    {"resources.memory_request_bytes", "", Given{.env_var = "MEM_REQUEST"},
     "Container memory request; informational"},
    {"resources.cpu_limit_millis", "", Given{.env_var = "CPU_LIMIT"},
     "Container CPU limit in millicores; sizes the runtime worker pool"},
    {"resources.cpu_request_millis", "", Given{.env_var = "CPU_REQUEST"},
     "Container CPU request in millicores; fallback CPU budget"},
    {"resources.memory_budget_bytes", "",
     Given{.env_var = "KELBRANT_MEMORY_BUDGET_BYTES", .min = 1},
     "Explicit memory ceiling; empty means detect"},
    {"resources.memory_budget_fraction", "0.6",
     Given{.env_var = "KELBRANT_MEMORY_BUDGET_FRACTION", .min = 0.05, .max = 1},
     "Share of the ceiling the node budgets for itself; empty means 0.6"},
    {"resources.cpu_budget_millis", "", Given{.env_var = "KELBRANT_CPU_BUDGET_MILLIS", .min = 1},
     "Explicit CPU budget in millicores; empty means detect"},

    {"server.load.report_interval_ms", "10000", Given{.editable = true, .min = 500, .max = 600000},
     "How often each owner shard reports its load to the meta autobalancer"},
    {"server.balancer.interval_ms", "2000", kOfCluster,
     "Autobalancer decision-loop cadence (display only)"},
    {"server.backpressure.max_inflight", "1024", kOfCluster,
     "In-flight proposals per shard before back-pressure. Changes nothing: a shard holds writers "
     "back by itself, and turns none away."},
    {"server.backpressure.lag_threshold", "4096", kOfCluster,
     "Applied-index lag (entries) at which a shard sheds load. Changes nothing: a shard holds "
     "writers back by itself, and turns none away."},
    {"server.backpressure.retry_after_ms", "50", kOfCluster,
     "Retry-after hint returned on back-pressure. Changes nothing: a shard holds writers back by "
     "itself, and turns none away."},
    {"server.search.stale_max_lag_ms", "500",
     "Freshness budget of the search fan-out's stale reads, which is asked for, but not measured"},
    {"server.read_barrier_timeout_ms", "30000",
     Given{.env_var = "KELBRANT_READ_BARRIER_TIMEOUT_MS", .min = 1},
     "How long a read waits until a majority has confirmed the shard's leader"},
    {"read.default_consistency", "leader", Given{.variants = kConsistencies},
     "Read consistency when a request names none"},
    {"llm.max_inflight", "6", Given{.env_var = "KELBRANT_LLM_MAX_INFLIGHT", .min = 1},
     "Ceiling on concurrent in-flight requests PER LLM endpoint (the AIMD rate governor's cap; the "
     "governor is keyed by the provider's base-URL host, so each distinct endpoint gets its own "
     "budget). Read once when that endpoint's governor is first created."},
    {"llm.timeout_secs", "120", Given{.env_var = "KELBRANT_LLM_TIMEOUT_SECS"},
     "Boot default for the per-request timeout on a remote LLM call (chat/structured/embed). "
     "Values below 5s are raised to 5s. The live value is the cluster setting "
     "llm.request_timeout_secs, changeable through the settings API; this env only sets the boot "
     "default."},
    {"llm.request_timeout_secs", "0",
     Given{.env_var = "KELBRANT_LLM_TIMEOUT_SECS", .editable = true, .min = 0, .max = 3600},
     "Timeout of remote LLM calls, applied to the next call; 0 means the boot default "
     "(llm.timeout_secs)"},
    {"llm.structured_mode", "json_schema",
     Given{
         .env_var = "KELBRANT_LLM_STRUCTURED_MODE", .editable = true, .variants = kStructuredModes},
     "Boot default for how structured (JSON) LLM calls constrain output. 'json_schema' sends the "
     "schema as a decoding constraint; 'json_object' asks only for valid JSON and carries the "
     "schema in the prompt (needed for gateways whose schema-constrained decoding returns empty "
     "results). Live value is the cluster setting llm.structured_mode. It applies to the next "
     "call; 'default' there means the boot value."},
    {"llm.chatgpt_reasoning_effort", "", Given{.env_var = "KELBRANT_CHATGPT_REASONING_EFFORT"},
     "Reasoning effort passed to the OpenAI Responses API on STRUCTURED calls only (typical "
     "values: minimal | low | medium | high). Unset preserves the model default. Plain chat/judge "
     "calls are unaffected."},
    {"debug_log.enabled", "false", Given{.editable = true},
     "Capture debug events into the node's debug log"},
    {"debug_log.max_events", "100000", Given{.editable = true, .min = 100, .max = 10000000},
     "Most debug events kept per node"},
    {"debug_log.retention_secs", "86400", Given{.editable = true, .min = 0, .max = 31536000},
     "Oldest debug event age kept per node; 0 means no age bound"},

    {"raft.election.min_ms", "1000", Given{.env_var = "KELBRANT_RAFT_ELECTION_MIN_MS", .min = 1},
     "Lower bound of the randomized election timeout. Below 1000 it must be the same on all nodes: "
     "stop them all to change it."},
    {"raft.election.max_ms", "2000", Given{.env_var = "KELBRANT_RAFT_ELECTION_MAX_MS", .min = 1},
     "Upper bound of the randomized election timeout"},
    {"raft.heartbeat_ms", "200", Given{.env_var = "KELBRANT_RAFT_HEARTBEAT_MS", .min = 1},
     "Leader heartbeat interval"},
    {"raft.snapshot_chunk_bytes", "1048576", "Snapshot streaming chunk size"},
    {"raft.sync_mode", "full",
     Given{.env_var = "KELBRANT_RAFT_SYNC_MODE",
           .judged_by_reader = true,
           .variants = kRaftSyncModes},
     "When the log of writes reaches the disk: 'full' before each write is confirmed; 'interval' "
     "shortly after, so that a node that loses its power may lose what it confirmed last. Other "
     "nodes give it back; a node alone has lost it."},
    {"raft.max_message_mb", "16", Given{.env_var = "KELBRANT_RAFT_MAX_MSG_MB", .min = 1},
     "How much a caller may write at once, in MiB; 256 at most"},
    {"raft.snapshot_fetch_timeout_secs", "300",
     Given{.env_var = "KELBRANT_RAFT_SNAPSHOT_FETCH_TIMEOUT_S", .min = 1},
     "How long the transfer of one snapshot may take, beyond a second for each MiB"},

    {"storage.data_sync_interval_ms", "200", Given{.scope = "node_local_startup"},
     "Data-store fsync cadence in interval mode, fixed at open"},
    {"storage.snapshot_batch", "10000", "Rows per batch when installing a shard snapshot"},
    {"storage.unsafe_no_fsync", "false", Given{.env_var = "KELBRANT_UNSAFE_NO_FSYNC", .yes = kYes},
     "UNSAFE. Set to 1 to never wait for the disk: a crash can lose confirmed writes. For "
     "benchmarks only."},

    {"index.hnsw.m", "16", "HNSW out-degree"},
    {"index.hnsw.m_max0", "32", "HNSW ground-layer maximum degree"},
    {"index.hnsw.ef_construction", "200", "HNSW build-time candidate-list width"},
    {"index.hnsw.tombstone_rebuild_ratio", "0.2", "Tombstone share that triggers an HNSW rebuild"},

    {"search.bm25_cache_ttl_ms", "1000", "Lifetime of the global BM25 IDF cache"},
    {"search.default_alpha", "0.7",
     "Default weight that a score keeps over a hop of the graph expansion"},
    {"search.default_top_k", "16", "Default result count of the graph expansion"},
    {"search.max_hops", "6", "Default graph-expansion hop budget"},
    {"search.pas_default_injections", "8", "Predictive-activation injections per query"},
    {"search.pas_max_injections", "20", "Ceiling on predictive-activation injections"},
    {"retrieval.clue.enabled", "true", Given{.editable = true},
     "Master gate of the CLUE expansion"},
    {"retrieval.clue.intents", "community,generation", Given{.editable = true},
     "Router intents that enable clue expansion: comma-separated subset of fact_lookup, multi_hop, "
     "community, generation, or all; unrecognized text falls back to the default set"},
    {"retrieval.clue.max_clues", "3", Given{.editable = true, .min = 1, .max = 5},
     "Clues generated per request"},
    {"retrieval.clue.style", "both", Given{.editable = true, .variants = kClueStyles},
     "Clue shape the generation prompt asks for"},
    {"retrieval.clue.conditioning_budget_tokens", "1536",
     Given{.editable = true, .min = 256, .max = 8192},
     "Token budget of the memory digest that conditions clue generation"},
    {"retrieval.clue.cache_ttl_s", "300", Given{.editable = true, .min = 0, .max = 3600},
     "Lifetime of the node-local clue cache; 0 disables it"},
    {"retrieval.ppr.enabled", "true", Given{.editable = true},
     "Master gate of the Personalized-PageRank leg"},
    {"retrieval.ppr.damping", "0.85", Given{.editable = true},
     "Damping factor; the reader clamps it to 0..0.999"},
    {"retrieval.ppr.max_iters", "50", Given{.editable = true, .min = 5, .max = 200},
     "Power-iteration cap per run"},
    {"retrieval.ppr.tolerance", "0.000001", Given{.editable = true}, "L1 convergence tolerance"},
    {"retrieval.ppr.node_cap", "20000", Given{.editable = true, .min = 100, .max = 1000000},
     "Working-subgraph node cap"},
    {"retrieval.ppr.seed_top_k", "16", Given{.editable = true, .min = 1, .max = 128},
     "Similarity-derived seed count when no seeds are given"},
    {"retrieval.ppr.hebbian_edge_alpha", "1", Given{.editable = true},
     "Hebbian scaling of transition weights (weight = 1 + hebbian × alpha; the reader floors it at "
     "0)"},

    {"authz.possession.challenge_ttl_us", "60000000",
     Given{.editable = true, .min = 1000000, .max = 3600000000},
     "Lifetime of a possession-proof challenge"},
    {"authz.possession.rate_capacity", "60", kOfCluster,
     "Per-caller possession-attempt rate-limiter capacity, built at start"},
    {"authz.possession.entropy_floor_bytes", "4096",
     "Smallest body that earns a shared content subject"},
    {"authz.ucan.clock_skew_ms", "60000",
     "Tolerated clock skew of UCAN validity windows, at their beginning"},
    {"authz.doc_seal_key", "", Given{.env_var = "KELBRANT_DOC_SEAL_KEY", .secret = true},
     "The 64 hexadecimal digits under which a node without a cluster seals the possession keys of "
     "documents"},
    {"memory.grant_ttl_secs", "2592000", Given{.editable = true, .min = 3600, .max = 31536000},
     "Lifetime of a grant delegation minted by a possession proof"},

    {"dream.default_budget", "500000", Given{.editable = true},
     "Dream token budget of a group without a policy; 0 means only explicitly funded groups dream"},
    {"dream.retry.max_attempts", "5", kOfCluster, "Attempts before a failing dream job is parked"},
    {"dream.retry.base_backoff_us", "1000000", kOfCluster,
     "Base retry backoff, doubling per attempt"},
    {"dream.retry.max_backoff_us", "60000000", kOfCluster, "Cap on one retry backoff"},
    {"dream.lease_ttl_us", "30000000", kOfCluster, "Lease a dream worker holds on a job"},
    {"dream.scheduler.min_episodes", "20", kOfCluster,
     "Episodes a group needs before consolidation"},
    {"dream.scheduler.orphan_ratio_threshold", "0.5", kOfCluster,
     "Orphan-node share that triggers abstraction"},
    {"dream.scheduler.consolidation_window_us", "21600000000", kOfCluster,
     "Window in which a group gets at most one consolidation pass, and one abstraction"},
    {"dream.consolidation_disable", "false",
     Given{.env_var = "KELBRANT_DREAM_CONSOLIDATION_DISABLE"},
     "Set to disable the leader-gated dream consolidation tick on every owner shard — the no-LLM "
     "materialization of PAS transition weights, Hebbian weights and fusion weights. Unset "
     "(default) leaves that tick running. It does NOT gate the LLM dream ops; those are "
     "dream.ops_disable (KELBRANT_DREAM_OPS_DISABLE)."},
    {"dream.ops_disable", "false", Given{.env_var = "KELBRANT_DREAM_OPS_DISABLE"},
     "Set to disable the LLM dream ops on every owner shard: the dream pool (which drains the "
     "dream_jobs queue, e.g. episode consolidation) and the dream scheduler that enqueues into it. "
     "Unset (default) leaves both running, though their LLM steps stay inert until a Dreamer role "
     "profile is assigned. It does NOT gate the no-LLM consolidation tick; that is "
     "dream.consolidation_disable (KELBRANT_DREAM_CONSOLIDATION_DISABLE)."},
    {"dream.bulk_disable", "false", Given{.env_var = "KELBRANT_DREAM_BULK_DISABLE"},
     "Set to let the dream consolidation tick materialize only the fusion weights"},

    {"enrich.retry.max_attempts", "5", kOfCluster, "Attempts for a failing enrichment job"},
    {"enrich.retry.base_backoff_us", "1000000", kOfCluster, "Base enrichment retry backoff"},
    {"enrich.retry.max_backoff_us", "60000000", kOfCluster, "Cap on one enrichment retry backoff"},
    {"enrich.lease_ttl_us", "30000000", kOfCluster, "Lease an enrichment worker holds on a job"},
    {"enrich.association_cap", "10", kOfCluster,
     "Associations self-organization draws per episode"},
    {"enrich.propagation_max_hops", "2", kOfCluster,
     "Hops temporal invalidation propagates. Changes nothing: enrich.propagation_hops does."},
    {"enrich.lanes", "32", Given{.env_var = "KELBRANT_ENRICH_LANES", .min = 1, .takes_less = true},
     "Per-session parallel enrichment lanes in the blocking drainer. 1 restores a fully sequential "
     "sweep."},
    {"enrich.group_lane_cap", "0", Given{.env_var = "KELBRANT_ENRICH_GROUP_LANE_CAP"},
     "Per-group lane admission cap. 0 is unlimited. A low cap keeps many concurrent sessions of "
     "one group from thrashing the optimistic-resolve fallback."},
    {"enrich.group_prefix", "", Given{.env_var = "KELBRANT_ENRICH_GROUP_PREFIX"},
     "Restrict enrichment to groups matching this prefix (node-local scheduling only). An operator "
     "valve to freeze an abandoned backlog without touching replicated state. Empty enriches all "
     "groups."},
    {"enrich.priority_prefix", "", Given{.env_var = "KELBRANT_ENRICH_PRIORITY_PREFIX"},
     "Lanes whose group matches this prefix head every pass (latency priority, not admission — "
     "every runnable lane still advances). Empty applies no priority."},
    {"enrich.propagation_hops", "2", Given{.env_var = "KELBRANT_ENRICH_PROPAGATION_HOPS"},
     "Max hops the temporal Type-II dependency (invalidation) sweep propagates. 0 disables the "
     "per-neighbor invalidator judge calls."},
    {"enrich.schedule", "stream",
     Given{.env_var = "KELBRANT_ENRICH_SCHEDULE", .judged_by_reader = true, .variants = kSchedules},
     "WHEN enrichment runs. 'stream' advances each episode as soon as it is runnable (lowest "
     "latency; the default). 'batch' DEFERS and then flushes a whole group's backlog as one unit, "
     "pooling every LLM stage across the group's sessions — far fewer, far wider calls, at the "
     "cost of enriched data lagging raw ingest until a trigger fires (a session close, the group's "
     "backlog threshold, or a freshness deadline). Raw episodes are readable immediately either "
     "way."},
    {"enrich.batch_size", "16",
     Given{.env_var = "KELBRANT_ENRICH_BATCH_SIZE", .min = 1, .takes_less = true},
     "Max distinct-session episodes of ONE group packed into a single cross-episode EXTRACTION "
     "call under enrich.schedule=stream. A call never mixes two groups (tenants). 1 disables "
     "batching (the per-episode legacy path)."},
    {"enrich.batch_disable", "false", Given{.env_var = "KELBRANT_ENRICH_BATCH_DISABLE"},
     "Set to opt out of cross-episode extraction batching entirely (equivalent to "
     "enrich.batch_size=1). Unset (default) keeps batching on."},
    {"enrich.flush_batch_size", "32",
     Given{.env_var = "KELBRANT_ENRICH_FLUSH_BATCH_SIZE",
           .judged_by_reader = true,
           .min = 1,
           .takes_less = true},
     "Max episodes packed into a single LLM call during a group flush (enrich.schedule=batch). "
     "Wider than enrich.batch_size because a flush is latency-tolerant by construction. Defaults "
     "to enrich.batch_size when that is larger."},
    {"enrich.flush_trigger_episodes", "64",
     Given{.env_var = "KELBRANT_ENRICH_FLUSH_TRIGGER_EPISODES", .judged_by_reader = true},
     "Flush a deferred group once its pending backlog reaches this many episodes "
     "(enrich.schedule=batch). 0 disables the threshold trigger, leaving session close and the "
     "freshness deadline."},
    {"enrich.flush_max_age_ms", "300000",
     Given{.env_var = "KELBRANT_ENRICH_FLUSH_MAX_AGE_MS", .judged_by_reader = true},
     "The freshness ceiling for a session that announced no deadline of its own via "
     "CreateSession.enrich_max_age_ms (enrich.schedule=batch): how long a deferred episode may "
     "wait on this leader before its group must flush. 0 disables the age trigger for those "
     "sessions, which then flush only on session close or the backlog threshold."},
    {"enrich.folded_lease", "false",
     Given{.env_var = "KELBRANT_ENRICH_FOLDED_LEASE", .yes = kYesInCapitalsToo},
     "UNSAFE — DO NOT ENABLE. Emits enrichment fact edges whose endpoints may be uncommitted (an "
     "endpoint-ordering violation that can stop a cluster and silently drops edges). Default off; "
     "enabling prints a loud boot warning."},
    {"enrich.subject_entity", "false",
     Given{.env_var = "KELBRANT_ENRICH_SUBJECT_ENTITY", .yes = kYes},
     "Set to 1 to make whoever says \"I\" the entity \"the user\", and not a name from the "
     "conversation"},

    {"adaptive.attention_half_life_us", "300000000", kOfCluster,
     "Half-life of an item's attention weight"},
    {"adaptive.session_attention_capacity", "64", kOfCluster,
     "Working-memory attention cut and session cache size"},
    {"adaptive.drift_sweep_interval_secs", "30", kOfCluster, "Cadence of the trigger drift sweep"},
    {"adaptive.fusion_lr", "0.08", kOfCluster, "Learned-fusion learning rate"},
    {"adaptive.trigger_threshold", "0.8", kOfCluster, "Default semantic-trigger firing threshold"},

    {"infer.default_model", "", kOfCluster,
     "Default model id of a new inference profile. Changes nothing: a profile names its model."},
    {"infer.default_max_tokens", "8192", kOfCluster,
     "Default maximum output tokens, for providers that want a limit"},
    {"infer.http_timeout_secs", "120", kOfCluster,
     "HTTP timeout of an LLM backend call. Changes nothing: llm.timeout_secs does."},
    {"embed.cpu", "false", Given{.env_var = "KELBRANT_EMBEDDER_CPU"},
     "Set to force the local embedder onto CPU even where a GPU (Apple Metal) is available — the "
     "escape hatch when a Metal kernel misbehaves. Unset uses the GPU where present. Changes "
     "nothing: this build runs local models on the CPU."},
    {"prompts.dir", "", Given{.env_var = "KELBRANT_PROMPTS_DIR"},
     "Directory of prompt-template override files, loaded once at boot (node-local). A file that "
     "fails to parse is skipped with a warning. Unset uses the compiled-in templates."},
    {"split.quiesce.poll_ms", "20", Given{.env_var = "KELBRANT_SPLIT_QUIESCE_POLL_MS"},
     "Poll interval of the shard-split quiesce barrier. Changes nothing: no node carries out a "
     "split."},
    {"split.quiesce.confirm", "5", Given{.env_var = "KELBRANT_SPLIT_QUIESCE_CONFIRM", .min = 1},
     "Consecutive confirming polls before quiescence is declared. Changes nothing: no node carries "
     "out a split."},
    {"split.quiesce.max_ms", "30000", Given{.env_var = "KELBRANT_SPLIT_QUIESCE_MAX_MS"},
     "Maximum time to wait for the shard-split quiesce barrier before giving up. Changes nothing: "
     "no node carries out a split."},

    {"graph.dedup_ttl_us", "86400000000", "Retention window of a request-id dedup entry"},
    {"graph.hebbian_ltp_threshold", "5", "Co-activation count that potentiates a Hebbian edge"},
    {"graph.tree_depth_cap", "20", "Deepest level of an ordered tree memory"},
};

}  // namespace catalog

// A declared setting, made from its key: `Setting("raft.heartbeat_ms")`.
class Setting {
 public:
  // An unknown key would dereference the end of the catalog, which does not compile.
  consteval Setting(const char* key)
      : row_(&*std::ranges::find(catalog::kSettings, std::string_view(key), &SettingDef::key)) {}

  constexpr const SettingDef& operator*() const { return *row_; }
  constexpr const SettingDef* operator->() const { return row_; }

 private:
  const SettingDef* row_;
};

// The same, of some types only. All but texts always have a value that can be parsed.
template <SettingValueType... kTypes>
class SettingOf : public Setting {
 public:
  consteval SettingOf(const char* key) : Setting(key) {
    const SettingDef& row = **this;
    if (((row.value_type != kTypes) && ...)) throw "the setting has another type";
    const bool is_text = ((kTypes == SettingValueType::kString) || ...);
    if (!is_text && (row.default_value.empty() || row.judged_by_reader)) throw "it may have none";
  }
};
using Switch = SettingOf<SettingValueType::kBool>;
using Ratio = SettingOf<SettingValueType::kRatio>;
using WholeNumber =
    SettingOf<SettingValueType::kDurationMs, SettingValueType::kDurationUs,
              SettingValueType::kDurationSecs, SettingValueType::kCount, SettingValueType::kBytes>;
using Text = SettingOf<SettingValueType::kEnum, SettingValueType::kString, SettingValueType::kAddr>;

// The number that a setting has unless it is given another.
template <typename Number = int64_t>
consteval Number default_of(const char* key) {
  const SettingDef& row = *Setting(key);
  if (std::floating_point<Number> != (row.value_type == SettingValueType::kRatio)) {
    throw "the setting has another type";
  }
  int64_t digits = 0;
  int64_t divisor = 0;
  for (const char c : row.default_value) {
    if (c == '.') {
      divisor = 1;
    } else if (c < '0' || c > '9') {
      throw "the setting is no number";
    } else {
      digits = digits * 10 + (c - '0');
      divisor *= 10;
    }
  }
  return divisor == 0 ? static_cast<Number>(digits)
                      : static_cast<Number>(digits) / static_cast<Number>(divisor);
}

// The value of a setting that is built in. One that can be given another does not compile.
template <typename Number = int64_t>
consteval Number constant(const char* key) {
  const SettingDef& row = *Setting(key);
  if (row.editable || row.is_startup()) throw "the setting can have another value";
  return default_of<Number>(key);
}

}  // namespace kelbrant::settings
