#include "graph/inspect/counts.h"

#include <optional>

#include "base/function_ref.h"
#include "graph/apply/packs/records.h"
#include "graph/ascending_lookup.h"
#include "graph/inspect/posting_lists.h"
#include "graph/queues/pending.h"
#include "graph/text/fields.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

constexpr Cf kCountedFamilies[] = {
    Cf::kGNode,           Cf::kGEdge,    Cf::kGOut,       Cf::kGIn,           Cf::kXLabel,
    Cf::kXRange,          Cf::kVVec,     Cf::kVLog,       Cf::kVHnsw,         Cf::kTPost,
    Cf::kTStat,           Cf::kDDocid,   Cf::kEnrichment, Cf::kSessionBuffer, Cf::kChallenges,
    Cf::kStats,           Cf::kRefIndex, Cf::kDreamJobs,  Cf::kCoherence,     Cf::kPTrans,
    Cf::kContextManifest, Cf::kPTransM,  Cf::kPCoact,     Cf::kFusionW,       Cf::kTrigSubs,
    Cf::kOrdTree,
};

Result<uint64_t> count_rows(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix) {
  uint64_t count = 0;
  TRY(storage::scan(storage::key_iterator(txn, family, prefix),
                    [&](ByteView, ByteView) { ++count; }));
  return count;
}

// Counts one shard's rows in one view.
class Census {
 public:
  // An empty `group_id` matches every group.
  Census(const Store& store, uint32_t shard, std::string_view group_id = {})
      : store_(store), txn_(store.begin()), shard_(shard), group_id_(group_id) {}

  Result<uint64_t> all_rows(Cf family) {
    return count_rows(txn_, store_[family], keys::shard_prefix(shard_));
  }

  // The rows whose records belong to the group.
  template <typename Projection>
  Result<uint64_t> records(Cf family) {
    return rows_where(family,
                      [&](ByteView, ByteView row) { return this->is_in_group<Projection>(row); });
  }

  Result<uint64_t> vectors() {
    if (group_id_.empty()) return all_rows(Cf::kVVec);
    // The vectors of each kind lie in the order of their elements.
    std::optional<char> kind;
    std::optional<AscendingLookup> nodes, edges;
    const auto is_counted = [&](ByteView key) -> Result<bool> {
      if (key.size() != keys::vec_key(shard_, 0, {}).size()) return false;
      if (kind != key[keys::kShardSize]) {
        kind = key[keys::kShardSize];
        nodes.emplace(txn_, store_[Cf::kGNode], keys::shard_prefix(shard_));
        edges.emplace(txn_, store_[Cf::kGEdge], keys::shard_prefix(shard_));
      }
      const Key element = keys::uuid_key(shard_, *keys::trailing_uuid(key));
      if (const auto node = TRY(nodes->find(element))) {
        return this->is_in_group<pb::NodeAccessProjection>(*node);
      }
      const auto edge = TRY(edges->find(element));
      return edge && TRY(this->is_in_group<pb::EdgeAccessProjection>(*edge));
    };
    uint64_t count = 0;
    TRY(storage::scan(storage::key_iterator(txn_, store_[Cf::kVVec], keys::shard_prefix(shard_)),
                      [&](ByteView key, ByteView) -> Result<> {
                        count += TRY(is_counted(key));
                        return {};
                      }));
    return count;
  }

  // Without those of installed packs.
  Result<uint64_t> postings(Cf family) {
    if (!TRY(has_pack_records(store_, shard_, {}))) return all_rows(family);
    return rows_where(family, [&](ByteView key, ByteView) -> Result<bool> {
      const auto element = keys::trailing_uuid(key);
      if (!element) return false;
      const Key record = keys::uuid_key(shard_, *element);
      if (const auto node = TRY(txn_.find(store_[Cf::kGNode], record))) {
        return !is_of_pack(TRY(wire::decode<pb::NodeTagProjection>(*node)).acl_tag);
      }
      const auto edge = TRY(txn_.find(store_[Cf::kGEdge], record));
      return edge && !is_of_pack(TRY(wire::decode<pb::EdgeTagProjection>(*edge)).acl_tag);
    });
  }

  Result<uint64_t> dream_jobs() {
    return rows_where(Cf::kDreamJobs, [&](ByteView key, ByteView row) -> Result<bool> {
      if (!keys::uuid_from_key(key)) return false;
      const auto job = TRY(wire::decode<pb::DreamJobScopeProjection>(row));
      if (!job.scope) return false;
      if (group_id_.empty()) return job.scope->target.arm() != pb::DreamScope::Target::kNone;
      const std::string* group_id = job.scope->target.group_id();
      return group_id && *group_id == group_id_;
    });
  }

  Result<uint64_t> dream_jobs_and_coefficients() {
    if (group_id_.empty()) return all_rows(Cf::kDreamJobs);
    const uint64_t jobs = TRY(dream_jobs());
    const Key key = keys::dream_coeffs_key(shard_, storage::group_digest(group_id_));
    return TRY(txn_.find(store_[Cf::kDreamJobs], key)) ? jobs + 1 : jobs;
  }

 private:
  template <typename Projection>
  Result<bool> is_in_group(ByteView row) const {
    const auto record = TRY(wire::decode<Projection>(row));
    return group_id_.empty() || record.group_id == group_id_;
  }

  Result<uint64_t> rows_where(Cf family,
                              FunctionRef<Result<bool>(ByteView key, ByteView row)> matches) {
    uint64_t count = 0;
    const auto test = [&](ByteView key, ByteView row) -> Result<> {
      if (TRY(matches(key, row))) ++count;
      return {};
    };
    TRY(storage::scan_prefix(txn_, store_[family], keys::shard_prefix(shard_), test));
    return count;
  }

  const Store& store_;
  rivize::Txn txn_;
  const uint32_t shard_;
  const std::string_view group_id_;
};

template <typename Projection>
Result<Counts> count_by_group(const Store& store, uint32_t shard, Cf family) {
  Counts counts;
  const auto count = [&](ByteView, ByteView row) -> Result<> {
    const Projection record = TRY(wire::decode<Projection>(row));
    if (record.group_id.empty()) return {};
    auto entry = counts.find(record.group_id);
    if (entry == counts.end()) entry = counts.emplace(record.group_id, 0).first;
    ++entry->second;
    return {};
  };
  rivize::Txn txn = store.begin();
  TRY(storage::scan_prefix(txn, store[family], keys::shard_prefix(shard), count));
  return counts;
}

}  // namespace

Result<uint64_t> count_prefix(const Store& store, Cf family, ByteView prefix) {
  rivize::Txn txn = store.begin();
  return count_rows(txn, store[family], prefix);
}

Result<Counts> count_all_cf_rows(const Store& store, uint32_t shard) {
  Census census(store, shard);
  Counts counts;
  for (const Cf family : kCountedFamilies) {
    counts.emplace(family_name(family), TRY(census.all_rows(family)));
  }
  return counts;
}

Result<uint64_t> count_subscriptions(const Store& store, uint32_t shard) {
  return count_prefix(store, Cf::kTrigSubs, keys::trig_subs_prefix(shard));
}

Result<uint64_t> count_pending_episodes(const Store& store, uint32_t shard,
                                        std::string_view group_id) {
  return count_prefix(store, Cf::kEnrichPending, Key::of(shard, fnv1a64(group_id)));
}

Result<MemoryCounts> count_memory(const Store& store, uint32_t shard) {
  MemoryCounts counts;
  const auto count = [&](ByteView, ByteView row) -> Result<> {
    const auto turn = TRY(wire::decode<pb::EnrichCheckpointHeaderProjection>(row));
    ++counts.turns;
    if (is_waiting(turn)) ++counts.waiting;
    if (turn.state != pb::EnrichState::kFailed) return {};
    ++counts.failed;
    counts.failed_group = turn.group_id;
    return {};
  };
  rivize::Txn txn = store.begin();
  TRY(storage::scan_prefix(txn, store[Cf::kEnrichment], keys::enrichment_prefix(shard), count));
  counts.facts = TRY(read_corpus({txn, store, shard}, fields::kEdgeNameAndFact)).doc_count;
  return counts;
}

Result<std::map<pb::EnrichState, uint64_t>> count_checkpoints_by_state(const Store& store,
                                                                       uint32_t shard) {
  std::map<pb::EnrichState, uint64_t> counts;
  const auto count = [&](ByteView, ByteView row) -> Result<> {
    const auto turn = TRY(wire::decode<pb::EnrichCheckpointHeaderProjection>(row));
    if (turn.enrich_mode != pb::EnrichMode::kDisabled) ++counts[turn.state];
    return {};
  };
  rivize::Txn txn = store.begin();
  TRY(storage::scan_prefix(txn, store[Cf::kEnrichment], keys::enrichment_prefix(shard), count));
  return counts;
}

Result<Counts> list_group_element_counts(const Store& store, uint32_t shard) {
  return count_by_group<pb::NodeAccessProjection>(store, shard, Cf::kGNode);
}

Result<Counts> list_group_edge_counts(const Store& store, uint32_t shard) {
  return count_by_group<pb::EdgeAccessProjection>(store, shard, Cf::kGEdge);
}

Result<Counts> wipe_group_counts(const Store& store, uint32_t shard, std::string_view group_id) {
  Census census(store, shard, group_id);
  Counts counts;
  counts["g_node"] = TRY(census.records<pb::NodeAccessProjection>(Cf::kGNode));
  counts["g_edge"] = TRY(census.records<pb::EdgeAccessProjection>(Cf::kGEdge));
  counts["v_vec"] = TRY(census.vectors());
  counts["enrichment"] = TRY(census.records<pb::EnrichCheckpointHeaderProjection>(Cf::kEnrichment));
  counts["trig_subs"] = TRY(census.records<pb::TriggerSubGroupProjection>(Cf::kTrigSubs));
  counts["dream_jobs"] = TRY(census.dream_jobs());
  return counts;
}

Result<Counts> wipe_data_counts(const Store& store, uint32_t shard, pb::WipeCategory category,
                                std::string_view group_id) {
  Census census(store, shard, group_id);
  Counts counts;
  switch (category) {
    case pb::WipeCategory::kUnspecified:
      break;
    case pb::WipeCategory::kGraph:
      return wipe_group_counts(store, shard, group_id);
    case pb::WipeCategory::kEnrichment:
      counts["enrichment"] = TRY(
          group_id.empty() ? census.all_rows(Cf::kEnrichment)
                           : census.records<pb::EnrichCheckpointHeaderProjection>(Cf::kEnrichment));
      break;
    case pb::WipeCategory::kDreams:
      counts["dream_jobs"] = TRY(census.dream_jobs_and_coefficients());
      break;
    case pb::WipeCategory::kVectors:
      counts["v_vec"] = TRY(census.vectors());
      break;
    case pb::WipeCategory::kPostings:
      counts["t_post"] = TRY(census.postings(Cf::kTPost));
      counts["t_stat"] = TRY(census.postings(Cf::kTStat));
      break;
  }
  return counts;
}

}  // namespace kelbrant::graph
