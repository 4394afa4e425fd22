#include "exec/write/conflicts.h"

#include "storage/keys.h"

namespace kelbrant::exec {
namespace {

using storage::Cf;
namespace keys = storage::keys;

class Comparison {
 public:
  Comparison(const storage::Store& store, uint32_t shard, rivize::Txn& then, rivize::Txn& now)
      : store_(store), shard_(shard), then_(then), now_(now) {}

  // A node and a relationship of one uuid share their vectors, so both count.
  Result<bool> is_unchanged(const Uuid16& element) const {
    return TRY(is_same_row(Cf::kGNode, keys::node_key(shard_, element))) &&
           TRY(is_same_row(Cf::kGEdge, keys::edge_key(shard_, element)));
  }

  Result<bool> has_same_vector(const pb::SetVector& vector) const {
    return is_same_row(Cf::kVVec, keys::vec_key(shard_, static_cast<uint8_t>(vector.vkind),
                                                Uuid16::load(vector.uuid.data())));
  }

  // For the ends of new relationships: their records may change. Nodes of other shards are never
  // here.
  Result<bool> is_still_there(const Uuid16& node) const {
    const storage::Key key = keys::node_key(shard_, node);
    return TRY(now_.find(store_[Cf::kGNode], key)).has_value() ||
           !TRY(then_.find(store_[Cf::kGNode], key)).has_value();
  }

  // Their summary has a hash of all.
  Result<bool> has_same_edges(const Uuid16& node) const {
    return is_same_row(Cf::kGEdgeIncidence, keys::endpoint_incidence_summary_key(shard_, node));
  }

 private:
  Result<bool> is_same_row(Cf family, const storage::Key& key) const {
    return TRY(then_.find(store_[family], key)) == TRY(now_.find(store_[family], key));
  }

  const storage::Store& store_;
  const uint32_t shard_;
  rivize::Txn& then_;
  rivize::Txn& now_;
};

}  // namespace

Result<bool> still_holds(const Overlay& changes, const storage::Store& store, uint32_t shard,
                         rivize::Txn& then, rivize::Txn& now) {
  const Comparison comparison(store, shard, then, now);
  for (const auto& [uuid, staged] : changes.touched_nodes()) {
    if (!TRY(comparison.is_unchanged(uuid))) return false;
    if (staged.deleted && !TRY(comparison.has_same_edges(uuid))) return false;
  }
  for (const auto& [uuid, staged] : changes.touched_edges()) {
    if (!TRY(comparison.is_unchanged(uuid))) return false;
  }
  for (const auto& [end, edges] : changes.incident()) {
    if (!TRY(comparison.is_still_there(end))) return false;
  }
  for (const pb::SetVector& vector : changes.vectors()) {
    if (vector.uuid.empty()) continue;
    if (!TRY(comparison.is_unchanged(Uuid16::load(vector.uuid.data()))) ||
        !TRY(comparison.has_same_vector(vector))) {
      return false;
    }
  }
  return true;
}

}  // namespace kelbrant::exec
