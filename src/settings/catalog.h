// The one declaration of every setting: its key, its value, how another can be given, and what it
// is. The section says under which heading clients see it, and the key's ending in what unit the
// value is (registry.h).
//
// Code reads a value by its key, and a key that is not declared here does not compile:
//
//   constant("graph.dedup_ttl_us")                   what is built in
//   startup_number("raft.heartbeat_ms")              what this node was started with (startup.h)
//   resolver.get_u64("retrieval.clue.max_clues")     what holds now (resolver.h)

#pragma once

#include <algorithm>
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

inline constexpr SettingDef kSettings[] = {
    {"cluster.data_dir", "", Given{.serve_flag = "--data-dir"},
     "Where this node keeps its stores. Required."},
    {"cluster.listen", "", Given{.serve_flag = "--listen"},
     "The IP address and port of the gRPC service. Required."},
    {"cluster.node_id", "", Given{.env_var = "KELBRANT_NODE_ID", .serve_flag = "--node-id"},
     "This node's number, which must be among cluster.peers. Without one it is a cluster of its "
     "own."},
    {"cluster.owner_shards", "0", Given{.serve_flag = "--owner-shards"},
     "How many shards a new cluster has. 0: one for each peer."},
    {"cluster.meta_members", "",
     Given{.env_var = "KELBRANT_META_MEMBERS", .serve_flag = "--meta-members"},
     "The nodes that decide on the cluster itself (Raft group 0), as id,id,... . Empty: all "
     "peers."},
    {"cluster.custodian_pubkey", "", Given{.serve_flag = "--custodian-pubkey"},
     "The public key of the cluster's custodian, in 64 hexadecimal digits. Every right goes back "
     "to it. Without one there is no access gate: whoever reaches the port may do everything."},
    {"cluster.auto_balance", "true", Given{.serve_flag = "--no-auto-balance"},
     "Whether splits of busy shards are planned. No node carries one out. --no-auto-balance turns "
     "it off."},
    {"cluster.ui_listen", "0.0.0.0:8080", Given{.serve_flag = "--ui-listen"},
     "The IP address and port of the console."},
    {"cluster.ui_enabled", "true", Given{.serve_flag = "--no-ui"},
     "Whether there is a console. --no-ui turns it off."},
    {"cluster.peers", "", Given{.env_var = "KELBRANT_PEERS", .serve_flag = "--peers"},
     "The nodes of the cluster, as id=address,id=address,... . Empty: this node alone."},
    {"cluster.tls_mode", "off", Given{.serve_flag = "--tls", .variants = kTlsModes},
     "How connections are secured. 'off': they are not; 'auto': the node makes its own "
     "certificates; 'manual': it uses those of --tls-cert, --tls-key and --tls-ca."},
    {"resources.memory_limit_bytes", "", Given{.env_var = "MEM_LIMIT"},
     "The memory limit of the container, where a downward API tells it."},
    {"resources.memory_request_bytes", "", Given{.env_var = "MEM_REQUEST"},
     "The memory requested for the container. It is only shown."},
    {"resources.cpu_limit_millis", "", Given{.env_var = "CPU_LIMIT"},
     "The processor limit of the container in thousandths of a core, where a downward API tells "
     "it."},
    {"resources.cpu_request_millis", "", Given{.env_var = "CPU_REQUEST"},
     "The processor time requested for the container, which counts where there is no limit."},
    {"resources.memory_budget_bytes", "",
     Given{.env_var = "KELBRANT_MEMORY_BUDGET_BYTES", .min = 1},
     "The memory limit of the node. By default it is that of its container or machine."},
    {"resources.memory_budget_fraction", "0.6",
     Given{.env_var = "KELBRANT_MEMORY_BUDGET_FRACTION", .min = 0.05, .max = 1},
     "The share of the memory limit that the node plans with."},
    {"resources.cpu_budget_millis", "", Given{.env_var = "KELBRANT_CPU_BUDGET_MILLIS", .min = 1},
     "The processors that the node may use, in thousandths of a core. By default that follows from "
     "its container or machine."},

    {"server.load.report_interval_ms", "10000", Given{.editable = true, .min = 500, .max = 600000},
     "How often each shard reports its load, by which splits are planned."},
    {"server.balancer.interval_ms", "2000",
     "How often the cluster looks whether shards, their leaders or their replicas should move."},
    {"server.backpressure.max_inflight", "",
     "Unused: a shard holds writers back by itself, and turns none away."},
    {"server.backpressure.lag_threshold", "",
     "Unused: a shard holds writers back by itself, and turns none away."},
    {"server.backpressure.retry_after_ms", "",
     "Unused: a shard holds writers back by itself, and turns none away."},
    {"server.search.stale_max_lag_ms", "500",
     "How old a copy may be from which searches of several groups are answered. It is asked for, "
     "but not measured."},
    {"server.read_barrier_timeout_ms", "30000",
     Given{.env_var = "KELBRANT_READ_BARRIER_TIMEOUT_MS", .min = 1},
     "How long a read waits until a majority has confirmed the shard's leader."},
    {"read.default_consistency", "leader", Given{.variants = kConsistencies},
     "What a read promises that does not say so itself."},
    {"llm.request_timeout_secs", "120",
     Given{.env_var = "KELBRANT_LLM_TIMEOUT_SECS", .editable = true, .min = 0, .max = 3600},
     "How long one request to a remote model may take. Values below 5 s count as 5. A change on a "
     "running cluster holds from the next request on; 0 goes back to the value that the node was "
     "started with."},
    {"llm.structured_mode", "default",
     Given{
         .env_var = "KELBRANT_LLM_STRUCTURED_MODE", .editable = true, .variants = kStructuredModes},
     "How JSON is asked for. 'json_schema', which is the default, holds the model to a schema; "
     "'json_object' writes the schema into the prompt, for servers that then answer with nothing."},
    {"llm.max_inflight", "6", Given{.env_var = "KELBRANT_LLM_MAX_INFLIGHT", .min = 1},
     "The most requests that are under way at one host and port of a model provider."},
    {"llm.chatgpt_reasoning_effort", "", Given{.env_var = "KELBRANT_CHATGPT_REASONING_EFFORT"},
     "How long the model of a ChatGPT subscription thinks about answers in JSON: minimal, low, "
     "medium or high. Empty: as long as it likes."},
    {"debug_log.enabled", "false", Given{.editable = true},
     "Whether the node's debug log keeps calls, stages and questions to models."},
    {"debug_log.max_events", "100000", Given{.editable = true, .min = 100, .max = 10000000},
     "The most events that a node's debug log keeps."},
    {"debug_log.retention_secs", "86400", Given{.editable = true, .min = 0, .max = 31536000},
     "How long a node's debug log keeps an event. 0: as long as there is room."},

    {"raft.election.min_ms", "1000", Given{.env_var = "KELBRANT_RAFT_ELECTION_MIN_MS", .min = 1},
     "A follower that hears nothing of its leader stands for election after this time at the "
     "earliest. Below 1000 it must be the same on all nodes: stop them all to change it."},
    {"raft.election.max_ms", "2000", Given{.env_var = "KELBRANT_RAFT_ELECTION_MAX_MS", .min = 1},
     "A follower that hears nothing of its leader stands for election after this time at the "
     "latest."},
    {"raft.heartbeat_ms", "200", Given{.env_var = "KELBRANT_RAFT_HEARTBEAT_MS", .min = 1},
     "How often a leader tells its followers that it is there."},
    {"raft.snapshot_chunk_bytes", "1048576",
     "The pieces in which a snapshot is sent to another node."},
    {"raft.sync_mode", "full",
     Given{.env_var = "KELBRANT_RAFT_SYNC_MODE", .variants = kRaftSyncModes},
     "When the log of writes reaches the disk: 'full' before each write is confirmed; 'interval' "
     "shortly after, so that a node that loses its power may lose what it confirmed last. Other "
     "nodes give it back; a node alone has lost it."},
    {"raft.max_message_mb", "16", Given{.env_var = "KELBRANT_RAFT_MAX_MSG_MB", .min = 1},
     "How much a caller may write at once, in MiB; 256 at most."},
    {"raft.snapshot_fetch_timeout_secs", "300",
     Given{.env_var = "KELBRANT_RAFT_SNAPSHOT_FETCH_TIMEOUT_S", .min = 1},
     "How long the transfer of one snapshot may take, beyond a second for each MiB."},

    {"storage.data_sync_interval_ms", "200",
     "How often the stores of the shards are written to the disk. The log of writes gives back "
     "what they lose."},
    {"storage.snapshot_batch", "10000", "The most rows that a snapshot installs in one commit."},
    {"storage.unsafe_no_fsync", "false", Given{.env_var = "KELBRANT_UNSAFE_NO_FSYNC"},
     "UNSAFE. Set to 1 to never wait for the disk: a crash can lose confirmed writes. For "
     "benchmarks only."},

    {"index.hnsw.m", "16",
     "The most links of a vector to others on the upper layers of a vector index."},
    {"index.hnsw.m_max0", "32",
     "The most links of a vector to others on the lowest layer of a vector index, which has them "
     "all."},
    {"index.hnsw.ef_construction", "200",
     "How many candidates a vector index compares to place a new vector."},
    {"index.hnsw.tombstone_rebuild_ratio", "0.2",
     "A vector index is built anew when it has more deleted vectors than this share of the "
     "others."},

    {"search.bm25_cache_ttl_ms", "1000",
     "How long a search of several shards may use what it last knew of how common words are."},
    {"search.default_alpha", "0.7",
     "The share that a node passes on in the organizer of a search, unless the recipe says."},
    {"search.default_top_k", "16",
     "How many entities the organizer of a search keeps, unless the recipe says."},
    {"search.max_hops", "6",
     "How far the organizer of a search follows the graph, unless the recipe says."},
    {"search.pas_default_injections", "8",
     "The most results of a PAS retriever, unless the recipe says."},
    {"search.pas_max_injections", "20", "The most that a recipe may ask of a PAS retriever."},
    {"retrieval.clue.enabled", "true", Given{.editable = true},
     "Whether searches have clues: further questions that a model thinks of."},
    {"retrieval.clue.intents", "community,generation", Given{.editable = true},
     "For which questions there are clues: some of fact_lookup, multi_hop, community and "
     "generation, with commas between them, or all. Text that is none of these means the default."},
    {"retrieval.clue.max_clues", "3", Given{.editable = true, .min = 1, .max = 5},
     "How many clues a search has."},
    {"retrieval.clue.style", "both", Given{.editable = true, .variants = kClueStyles},
     "Whether clues are questions, sentences that might answer, or both."},
    {"retrieval.clue.conditioning_budget_tokens", "1536",
     Given{.editable = true, .min = 256, .max = 8192},
     "How much of what is known the model is shown to think of clues, in tokens."},
    {"retrieval.clue.cache_ttl_s", "300", Given{.editable = true, .min = 0, .max = 3600},
     "How long a node uses the clues to a question again. 0: never."},
    {"retrieval.ppr.enabled", "true", Given{.editable = true},
     "Whether PPR retrievers find anything."},
    {"retrieval.ppr.damping", "0.85", Given{.editable = true},
     "PPR: the share of a node's weight that its neighbors get; at most 0.999."},
    {"retrieval.ppr.max_iters", "50", Given{.editable = true, .min = 5, .max = 200},
     "PPR: the most rounds of one search."},
    {"retrieval.ppr.tolerance", "0.000001", Given{.editable = true},
     "PPR: the rounds end when the weights change by less."},
    {"retrieval.ppr.node_cap", "20000", Given{.editable = true, .min = 100, .max = 1000000},
     "PPR: the most nodes that take part."},
    {"retrieval.ppr.seed_top_k", "16", Given{.editable = true, .min = 1, .max = 128},
     "PPR: with how many similar nodes a search begins whose recipe names none."},
    {"retrieval.ppr.hebbian_edge_alpha", "1", Given{.editable = true},
     "PPR: how much more an edge passes on whose ends are often used together. 0: no more than "
     "others."},

    {"authz.possession.challenge_ttl_us", "60000000",
     Given{.editable = true, .min = 1000000, .max = 3600000000},
     "How long a caller may take to prove the possession of a document."},
    {"authz.possession.rate_capacity", "60",
     "How many proofs of possession a caller may begin at once, before it is slowed down."},
    {"authz.possession.entropy_floor_bytes", "4096",
     "The smallest document that groups share. Those below could be guessed."},
    {"authz.ucan.clock_skew_ms", "60000",
     "How long before its time a grant may be used, as clocks differ."},
    {"authz.doc_seal_key", "", Given{.env_var = "KELBRANT_DOC_SEAL_KEY", .secret = true},
     "The 64 hexadecimal digits under which a node without a cluster seals the possession keys of "
     "documents."},
    {"memory.grant_ttl_secs", "2592000", Given{.editable = true, .min = 3600, .max = 31536000},
     "How long the right is good that a proof of possession earns."},

    {"dream.default_budget", "500000", Given{.editable = true},
     "The tokens that dreams may use in a group without a policy of its own. 0: such groups do not "
     "dream."},
    {"dream.retry.max_attempts", "5", "How often a dream is tried before it is given up."},
    {"dream.retry.base_backoff_us", "1000000",
     "The pause after the first failure of a dream, which doubles with each further one."},
    {"dream.retry.max_backoff_us", "60000000", "The longest pause after a failure of a dream."},
    {"dream.lease_ttl_us", "30000000",
     "How long a dream waits for the node that began it before another takes over."},
    {"dream.scheduler.min_episodes", "20", "How many new turns a group needs for a consolidation."},
    {"dream.scheduler.orphan_ratio_threshold", "0.5",
     "The share of nodes without relationships from which on a group needs an abstraction."},
    {"dream.scheduler.consolidation_window_us", "21600000000",
     "A group gets at most one dream of a kind in this time."},
    {"dream.consolidation_disable", "false",
     Given{.env_var = "KELBRANT_DREAM_CONSOLIDATION_DISABLE"},
     "Set to 1 to keep this node from copying what it has learned into the graph: the weights of "
     "transitions, of co-activation and of fused rankings. Dreams are switched off by "
     "dream.ops_disable."},
    {"dream.ops_disable", "false", Given{.env_var = "KELBRANT_DREAM_OPS_DISABLE"},
     "Set to 1 to keep this node from running and queueing dreams."},
    {"dream.bulk_disable", "false", Given{.env_var = "KELBRANT_DREAM_BULK_DISABLE"},
     "Set to 1 to let the consolidation copy only the weights of searches."},

    {"enrich.retry.max_attempts", "5",
     "How often a stage of a turn is tried before the turn is given up."},
    {"enrich.retry.base_backoff_us", "1000000",
     "The pause after the first failure of a turn, which doubles with each further one."},
    {"enrich.retry.max_backoff_us", "60000000", "The longest pause after a failure of a turn."},
    {"enrich.lease_ttl_us", "30000000",
     "How long a turn waits for the node that began a stage before another takes over."},
    {"enrich.association_cap", "10", "To how many similar turns a new one is linked."},
    {"enrich.lanes", "32", Given{.env_var = "KELBRANT_ENRICH_LANES"},
     "How many sessions are enriched at a time, on each shard."},
    {"enrich.group_lane_cap", "0", Given{.env_var = "KELBRANT_ENRICH_GROUP_LANE_CAP"},
     "How many sessions of one group are enriched at a time. 0: all."},
    {"enrich.group_prefix", "", Given{.env_var = "KELBRANT_ENRICH_GROUP_PREFIX"},
     "Only groups whose names begin so are enriched by this node."},
    {"enrich.priority_prefix", "", Given{.env_var = "KELBRANT_ENRICH_PRIORITY_PREFIX"},
     "Groups whose names begin so are enriched first."},
    {"enrich.propagation_hops", "2", Given{.env_var = "KELBRANT_ENRICH_PROPAGATION_HOPS"},
     "How far the end of one fact may end others. 0: not at all, which saves calls to the model."},
    {"enrich.schedule", "stream", Given{.env_var = "KELBRANT_ENRICH_SCHEDULE"},
     "'stream' enriches each turn as soon as it can. 'batch' lets the turns of a group wait, and "
     "then enriches them together in fewer calls: when a session is closed, when there are "
     "enrich.flush_trigger_episodes, or after enrich.flush_max_age_ms."},
    {"enrich.batch_size", "16", Given{.env_var = "KELBRANT_ENRICH_BATCH_SIZE"},
     "How many sessions of a group share a call that extracts."},
    {"enrich.batch_disable", "false", Given{.env_var = "KELBRANT_ENRICH_BATCH_DISABLE"},
     "Set to 1 to give each turn a call of its own, like enrich.batch_size=1."},
    {"enrich.flush_batch_size", "32", Given{.env_var = "KELBRANT_ENRICH_FLUSH_BATCH_SIZE"},
     "How many turns share a call if enrich.schedule is 'batch'. By default at least "
     "enrich.batch_size."},
    {"enrich.flush_trigger_episodes", "64",
     Given{.env_var = "KELBRANT_ENRICH_FLUSH_TRIGGER_EPISODES"},
     "If enrich.schedule is 'batch', so many waiting turns of a group end their wait. 0: no number "
     "does."},
    {"enrich.flush_max_age_ms", "300000", Given{.env_var = "KELBRANT_ENRICH_FLUSH_MAX_AGE_MS"},
     "If enrich.schedule is 'batch', a turn that has waited so long ends the wait of its group, "
     "unless its session announced another enrich_max_age_ms. 0: no time does."},
    {"enrich.folded_lease", "false", Given{.env_var = "KELBRANT_ENRICH_FOLDED_LEASE"},
     "Set to 1 to save the write by which a node claims a turn. When a shard's leader changes, two "
     "nodes may then ask the models about the same one."},
    {"enrich.subject_entity", "false", Given{.env_var = "KELBRANT_ENRICH_SUBJECT_ENTITY"},
     "Set to 1 to make whoever says \"I\" the entity \"the user\", and not a name from the "
     "conversation."},

    {"adaptive.attention_half_life_us", "300000000",
     "After this time a turn has half the attention of its session that it had."},
    {"adaptive.session_attention_capacity", "64", "How many turns a session keeps in mind."},
    {"adaptive.drift_sweep_interval_secs", "30",
     "How often subscriptions are compared with what had been stored before them."},
    {"adaptive.fusion_lr", "0.08",
     "How far one rating by Feedback moves the weights of LEARNED rankings."},
    {"adaptive.trigger_threshold", "0.8",
     "How alike an element must be to the subject of a subscription that does not say."},

    {"infer.default_model", "", "Unused: a profile names its model."},
    {"infer.default_max_tokens", "8192",
     "The longest answer of a model whose provider wants a limit (Anthropic), unless the profile "
     "has one."},
    {"prompts.dir", "", Given{.env_var = "KELBRANT_PROMPTS_DIR"},
     "A folder of prompt templates, read at the start, which replace those that are compiled in. "
     "One that cannot be used is left out, with a line in the log."},

    {"graph.dedup_ttl_us", "86400000000", "How long a request_id is known."},
    {"graph.hebbian_ltp_threshold", "5",
     "How often two elements must be used together to count as linked for good."},
    {"graph.tree_depth_cap", "20", "The deepest level of a plan."},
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

// The number that a setting has unless it is given another.
template <typename Number = int64_t>
consteval Number default_of(const char* key) {
  int64_t digits = 0;
  int64_t divisor = 0;
  for (const char c : Setting(key)->default_value) {
    if (c == '.') {
      divisor = 1;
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
