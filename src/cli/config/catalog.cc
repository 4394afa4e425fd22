#include "cli/config/catalog.h"

namespace kelbrant::cli {
namespace {

constexpr Setting kCatalog[] = {
    {"cluster.data_dir", kStr, "", nullptr, "--data-dir", kStartupOnly,
     "On-disk store directory for this node. Required; fixed for the process lifetime."},
    {"cluster.listen", kSocketAddr, "", nullptr, "--listen", kStartupOnly,
     "Address the gRPC service binds. Required. Changing it means a restart."},
    {"cluster.node_id", kStr, "", "KELBRANT_NODE_ID", "--node-id", kStartupOnly,
     "This node's raft node id. Unset runs the single-node path; in a StatefulSet it comes from "
     "the pod-index label. Must appear in cluster.peers."},
    {"cluster.peers", kStr, "", "KELBRANT_PEERS", "--peers", kStartupOnly,
     "Cluster membership as id=addr,id=addr,... . Empty runs single-node. A non-empty value takes "
     "the real cluster path (not the self-hosted single-node default)."},
    {"cluster.meta_members", kStr, "", "KELBRANT_META_MEMBERS", "--meta-members", kStartupOnly,
     "Meta group (group 0) membership as id,id,... . Empty with peers set defaults to the full "
     "peer set (a peered cluster always wants a meta group over its members)."},
    {"cluster.owner_shards", kUInt, "0", nullptr, "--owner-shards", kStartupOnly,
     "Number of owner shards to place at bootstrap. 0 is treated as 1."},
    {"cluster.custodian_pubkey", kStr, "", nullptr, "--custodian-pubkey", kStartupOnly,
     "Ed25519 anchor (hex/base64) for the UCAN proof-of-access gate. Unset leaves the gate OFF. "
     "This is a public key, not a secret."},
    {"cluster.ui_listen", kSocketAddr, "0.0.0.0:8080", nullptr, "--ui-listen", kStartupOnly,
     "Address the embedded admin UI binds. --no-ui disables UI serving entirely."},
    {"cluster.ui_enabled", kBool, "true", nullptr, "--no-ui", kStartupOnly,
     "Whether the embedded admin UI is served. --no-ui sets this false."},
    {"cluster.auto_balance", kBool, "true", nullptr, "--no-auto-balance", kStartupOnly,
     "Whether the meta-leader autobalancer places and splits shards automatically. "
     "--no-auto-balance opts out (guardrails stay)."},
    {"cluster.tls_mode", "enum (one of: off | auto | manual)", "off", nullptr, "--tls",
     kStartupOnly,
     "Inter-node transport security. 'off' is plaintext; 'auto' mints its own certs "
     "(--tls-accept-first / --tls-san); 'manual' takes --tls-cert/--tls-key/--tls-ca."},
    {"llm.max_inflight", kPositive, "6", "KELBRANT_LLM_MAX_INFLIGHT", "", kStartupOnly,
     "Ceiling on concurrent in-flight requests PER LLM endpoint (the AIMD rate governor's cap; the "
     "governor is keyed by the provider's base-URL host, so each distinct endpoint gets its own "
     "budget). Read once when that endpoint's governor is first created."},
    {"llm.timeout_secs", kDurationSecs, "120", "KELBRANT_LLM_TIMEOUT_SECS", "", kRuntimeCluster,
     "Boot default for the per-request timeout on a remote LLM call (chat/structured/embed). "
     "Values below 5s are raised to 5s. The live value is the cluster setting "
     "llm.request_timeout_secs, changeable through the settings API; this env only sets the boot "
     "default."},
    {"llm.structured_mode", "enum (one of: json_schema | json_object)", "json_schema",
     "KELBRANT_LLM_STRUCTURED_MODE", "", kRuntimeCluster,
     "Boot default for how structured (JSON) LLM calls constrain output. 'json_schema' sends the "
     "schema as a decoding constraint; 'json_object' asks only for valid JSON and carries the "
     "schema in the prompt (needed for gateways whose schema-constrained decoding returns empty "
     "results). Live value is the cluster setting llm.structured_mode."},
    {"llm.chatgpt_reasoning_effort", kStr, "", "KELBRANT_CHATGPT_REASONING_EFFORT", "",
     kStartupOnly,
     "Reasoning effort passed to the OpenAI Responses API on STRUCTURED calls only (typical "
     "values: minimal | low | medium | high). Unset preserves the model default. Plain chat/judge "
     "calls are unaffected."},
    {"enrich.lanes", kPositive, "32", "KELBRANT_ENRICH_LANES", "", kStartupOnly,
     "Per-session parallel enrichment lanes in the blocking drainer. 1 restores a fully sequential "
     "sweep."},
    {"enrich.group_lane_cap", kUInt, "0", "KELBRANT_ENRICH_GROUP_LANE_CAP", "", kStartupOnly,
     "Per-group lane admission cap. 0 is unlimited. A low cap keeps many concurrent sessions of "
     "one group from thrashing the optimistic-resolve fallback."},
    {"enrich.group_prefix", kStr, "", "KELBRANT_ENRICH_GROUP_PREFIX", "", kStartupOnly,
     "Restrict enrichment to groups matching this prefix (node-local scheduling only). An operator "
     "valve to freeze an abandoned backlog without touching replicated state. Empty enriches all "
     "groups."},
    {"enrich.priority_prefix", kStr, "", "KELBRANT_ENRICH_PRIORITY_PREFIX", "", kStartupOnly,
     "Lanes whose group matches this prefix head every pass (latency priority, not admission — "
     "every runnable lane still advances). Empty applies no priority."},
    {"enrich.propagation_hops", kUInt, "2", "KELBRANT_ENRICH_PROPAGATION_HOPS", "", kStartupOnly,
     "Max hops the temporal Type-II dependency (invalidation) sweep propagates. 0 disables the "
     "per-neighbor invalidator judge calls."},
    {"enrich.schedule", "enum (one of: stream | batch)", "stream", "KELBRANT_ENRICH_SCHEDULE", "",
     kStartupOnly,
     "WHEN enrichment runs. 'stream' advances each episode as soon as it is runnable (lowest "
     "latency; the default). 'batch' DEFERS and then flushes a whole group's backlog as one unit, "
     "pooling every LLM stage across the group's sessions — far fewer, far wider calls, at the "
     "cost of enriched data lagging raw ingest until a trigger fires (a session close, the group's "
     "backlog threshold, or a freshness deadline). Raw episodes are readable immediately either "
     "way."},
    {"enrich.batch_size", kPositive, "16", "KELBRANT_ENRICH_BATCH_SIZE", "", kStartupOnly,
     "Max distinct-session episodes of ONE group packed into a single cross-episode EXTRACTION "
     "call under enrich.schedule=stream. A call never mixes two groups (tenants). 1 disables "
     "batching (the per-episode legacy path)."},
    {"enrich.batch_disable", kFlag, "false", "KELBRANT_ENRICH_BATCH_DISABLE", "", kStartupOnly,
     "Set to opt out of cross-episode extraction batching entirely (equivalent to "
     "enrich.batch_size=1). Unset (default) keeps batching on."},
    {"enrich.flush_batch_size", kPositive, "32", "KELBRANT_ENRICH_FLUSH_BATCH_SIZE", "",
     kStartupOnly,
     "Max episodes packed into a single LLM call during a group flush (enrich.schedule=batch). "
     "Wider than enrich.batch_size because a flush is latency-tolerant by construction. Defaults "
     "to enrich.batch_size when that is larger."},
    {"enrich.flush_trigger_episodes", kUInt, "64", "KELBRANT_ENRICH_FLUSH_TRIGGER_EPISODES", "",
     kStartupOnly,
     "Flush a deferred group once its pending backlog reaches this many episodes "
     "(enrich.schedule=batch). 0 disables the threshold trigger, leaving session close and the "
     "freshness deadline."},
    {"enrich.flush_max_age_ms", kDurationMs, "300000", "KELBRANT_ENRICH_FLUSH_MAX_AGE_MS", "",
     kStartupOnly,
     "The freshness ceiling for a session that announced no deadline of its own via "
     "CreateSession.enrich_max_age_ms (enrich.schedule=batch): how long a deferred episode may "
     "wait on this leader before its group must flush. 0 disables the age trigger for those "
     "sessions, which then flush only on session close or the backlog threshold."},
    {"enrich.folded_lease", kBool, "false", "KELBRANT_ENRICH_FOLDED_LEASE", "", kStartupOnly,
     "UNSAFE — DO NOT ENABLE. Emits enrichment fact edges whose endpoints may be uncommitted (an "
     "endpoint-ordering violation that can stop a cluster and silently drops edges). Default off; "
     "enabling prints a loud boot warning."},
    {"dream.consolidation_disable", kFlag, "false", "KELBRANT_DREAM_CONSOLIDATION_DISABLE", "",
     kStartupOnly,
     "Set to disable the leader-gated dream consolidation tick on every owner shard — the no-LLM "
     "materialization of PAS transition weights, Hebbian weights and fusion weights. Unset "
     "(default) leaves that tick running. It does NOT gate the LLM dream ops; those are "
     "dream.ops_disable (KELBRANT_DREAM_OPS_DISABLE)."},
    {"dream.ops_disable", kFlag, "false", "KELBRANT_DREAM_OPS_DISABLE", "", kStartupOnly,
     "Set to disable the LLM dream ops on every owner shard: the dream pool (which drains the "
     "dream_jobs queue, e.g. episode consolidation) and the dream scheduler that enqueues into it. "
     "Unset (default) leaves both running, though they stay inert until a Dreamer role profile is "
     "assigned. It does NOT gate the no-LLM consolidation tick; that is "
     "dream.consolidation_disable (KELBRANT_DREAM_CONSOLIDATION_DISABLE)."},
    {"embed.cpu", kFlag, "false", "KELBRANT_EMBEDDER_CPU", "", kStartupOnly,
     "Set to force the local embedder onto CPU even where a GPU (Apple Metal) is available — the "
     "escape hatch when a Metal kernel misbehaves. Unset uses the GPU where present."},
    {"prompts.dir", kStr, "", "KELBRANT_PROMPTS_DIR", "", kStartupOnly,
     "Directory of prompt-template override files, loaded once at boot (node-local). A file that "
     "fails to parse is skipped with a warning. Unset uses the compiled-in templates."},
    {"split.quiesce.poll_ms", kDurationMs, "20", "KELBRANT_SPLIT_QUIESCE_POLL_MS", "", kStartupOnly,
     "Poll interval of the shard-split quiesce barrier."},
    {"split.quiesce.confirm", kPositive, "5", "KELBRANT_SPLIT_QUIESCE_CONFIRM", "", kStartupOnly,
     "Consecutive confirming polls before quiescence is declared."},
    {"split.quiesce.max_ms", kDurationMs, "30000", "KELBRANT_SPLIT_QUIESCE_MAX_MS", "",
     kStartupOnly, "Maximum time to wait for the shard-split quiesce barrier before giving up."},
};

}  // namespace

std::span<const Setting> catalog() { return kCatalog; }

}  // namespace kelbrant::cli
