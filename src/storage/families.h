// The column families of a shard store. A family's number is its id in a snapshot stream and its
// name that of its directory, so neither ever changes, and a new family goes to the end.

#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <utility>

#include "storage/budget.h"

namespace kelbrant::storage {

enum class Cf : uint8_t {
  kGNode = 0,
  kGEdge = 1,
  kGOut = 2,
  kGIn = 3,
  kXLabel = 4,
  kXRange = 5,
  kVVec = 6,
  kSOutbox = 7,
  kSMeta = 8,
  kSDedup = 9,
  kMState = 10,
  kTPost = 11,
  kTStat = 12,
  kVLog = 13,
  kVHnsw = 14,
  kEnrichment = 15,
  kSessionBuffer = 16,
  kChallenges = 17,
  kDelegations = 18,
  kDDocid = 19,
  kStats = 20,
  kRefIndex = 21,
  kDreamJobs = 22,
  kCoherence = 23,
  kPTrans = 24,
  kContextManifest = 25,
  kPTransM = 26,
  kPCoact = 27,
  kFusionW = 28,
  kTrigSubs = 29,
  kOrdTree = 30,
  kGEdgeIncidence = 31,
  kEnrichPending = 32,
  kPackIndex = 33,
  kXGroup = 34,
};

struct Family {
  // Where the rows come from. Only replicated ones travel in a snapshot.
  enum Origin : uint8_t {
    kReplicated,
    kDerived,  // from replicated rows, and can be made from them again
    kLocal,    // known to this node alone
  };

  Cf id;
  std::string_view name;
  Tier tier;
  Origin origin = kReplicated;
};

inline constexpr auto kFamilies = std::to_array<Family>({
    {Cf::kGNode, "g_node", Tier::kHot},
    {Cf::kGEdge, "g_edge", Tier::kHot},
    {Cf::kGOut, "g_out", Tier::kHot},
    {Cf::kGIn, "g_in", Tier::kHot},
    {Cf::kXLabel, "x_label", Tier::kWarm},
    {Cf::kXRange, "x_range", Tier::kWarm},
    {Cf::kVVec, "v_vec", Tier::kHot},
    {Cf::kSOutbox, "s_outbox", Tier::kHot},
    {Cf::kSMeta, "s_meta", Tier::kHot},
    {Cf::kSDedup, "s_dedup", Tier::kWarm},
    {Cf::kMState, "m_state", Tier::kWarm},
    {Cf::kTPost, "t_post", Tier::kHot},
    {Cf::kTStat, "t_stat", Tier::kWarm},
    {Cf::kVLog, "v_log", Tier::kHot, Family::kDerived},
    {Cf::kVHnsw, "v_hnsw", Tier::kHot, Family::kDerived},
    {Cf::kEnrichment, "enrichment", Tier::kHot},
    {Cf::kSessionBuffer, "session_buffer", Tier::kHot},
    {Cf::kChallenges, "challenges", Tier::kCold},
    {Cf::kDelegations, "delegations", Tier::kCold, Family::kLocal},
    {Cf::kDDocid, "d_docid", Tier::kWarm},
    {Cf::kStats, "stats", Tier::kWarm, Family::kLocal},
    {Cf::kRefIndex, "ref_index", Tier::kWarm},
    {Cf::kDreamJobs, "dream_jobs", Tier::kWarm},
    {Cf::kCoherence, "coherence", Tier::kCold},
    {Cf::kPTrans, "p_trans", Tier::kCold, Family::kLocal},
    {Cf::kContextManifest, "context_manifest", Tier::kCold},
    {Cf::kPTransM, "p_trans_m", Tier::kCold},
    {Cf::kPCoact, "p_coact", Tier::kCold, Family::kLocal},
    {Cf::kFusionW, "fusion_w", Tier::kCold},
    {Cf::kTrigSubs, "trig_subs", Tier::kCold},
    {Cf::kOrdTree, "ord_tree", Tier::kCold},
    {Cf::kGEdgeIncidence, "g_edge_incidence", Tier::kHot},
    {Cf::kEnrichPending, "enrich_pending", Tier::kHot, Family::kDerived},
    {Cf::kPackIndex, "pack_index", Tier::kCold},
    {Cf::kXGroup, "x_group", Tier::kWarm},
});

constexpr std::string_view family_name(Cf id) { return kFamilies[std::to_underlying(id)].name; }

}  // namespace kelbrant::storage
