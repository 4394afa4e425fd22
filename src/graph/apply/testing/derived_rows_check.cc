#include "graph/apply/testing/derived_rows_check.h"

#include <set>

#include <fmt/core.h>

#include "base/testing/test.h"
#include "base/text/hex.h"
#include "graph/apply/checks.h"
#include "graph/queues/pending.h"
#include "graph/testing/edge_rows.h"
#include "graph/text/bm25.h"
#include "graph/text/range_index.h"
#include "storage/testing/test_store.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

using storage::ShardRows;

const std::set<Cf> kDerivedFamilies = {
    Cf::kGOut,  Cf::kGIn,   Cf::kXLabel,   Cf::kXGroup,        Cf::kXRange,    Cf::kGEdgeIncidence,
    Cf::kTPost, Cf::kTStat, Cf::kRefIndex, Cf::kEnrichPending, Cf::kPackIndex,
};

// Writes what the records of one store imply into another.
class Derivation {
 public:
  Derivation(const ShardRows& stored, const Store& target, uint32_t shard)
      : stored_(stored), target_(target), shard_(shard), txn_(target.begin()) {}

  ShardRows run() {
    for (const auto& [place, value] : stored_) {
      const auto& [family, key] = place;
      if (family == Cf::kGNode) add(must(decode_stored_node_at(key, value, shard_)));
      if (family == Cf::kGEdge) add(must(decode_stored_edge_at(key, value, shard_)));
      if (family == Cf::kEnrichment) {
        must(maintain_pending_in_txn({txn_, target_, shard_}, *keys::uuid_from_key(key),
                                     must(wire::decode<pb::EnrichCheckpoint>(value))));
      }
      if (is_primary(family, key)) put(family, key, value);
    }
    return storage::shard_rows({txn_, target_, shard_});
  }

 private:
  // The families of derived rows also have some that follow from no record: the names that entities
  // hold, the sessions without checkpoints, the markers of forks, and the histories of deleted
  // edges.
  bool is_primary(Cf family, ByteView key) const {
    if (family == Cf::kPackIndex) return !keys::parse_pack_record_key(key);
    if (family == Cf::kXGroup) return keys::lists_deleted_edge(key);
    if (const auto history = keys::parse_edge_history_key(key); family == Cf::kGEdgeIncidence) {
      return history &&
             !stored_.contains({Cf::kGEdge, keys::edge_key(shard_, history->edge).to_bytes()});
    }
    return family == Cf::kXRange &&
           key >= keys::range_prefix(shard_, keys::kDetachedSessionIndex).view();
  }

  // Which sides of the edge belong on this shard. A copy that another shard has sent has no source.
  // Of an edge to another shard, the target was here or not when the edge was stored.
  storage::RoleSet sides_of(const pb::EdgeRecord& edge, const Uuid16& uuid) const {
    const storage::EdgeEnds ends{*Uuid16::from_bytes(edge.src), static_cast<uint16_t>(edge.etype),
                                 *Uuid16::from_bytes(edge.dst)};
    const Key source = keys::adjacency_key(shard_, storage::Role::kSource, ends, uuid);
    if (!stored_.contains({Cf::kGOut, source.to_bytes()})) return storage::RoleSet::kTarget;
    const Key target = keys::adjacency_key(shard_, storage::Role::kTarget, ends, uuid);
    const bool is_here = edge.dst_shard.value_or(shard_) == shard_ ||
                         stored_.contains({Cf::kGIn, target.to_bytes()});
    return is_here ? storage::RoleSet::kBoth : storage::RoleSet::kSource;
  }

  void put(Cf family, ByteView key, ByteView value = {}) {
    must(txn_.put(target_[family], key, value));
  }

  void add(const pb::NodeRecord& node) {
    const Uuid16 uuid = *Uuid16::from_bytes(node.uuid);
    add_to_group(storage::ElementKind::kNode, uuid, node.group_id, keys::kAnyLabel);
    for (const uint32_t label : node.labels) {
      put(Cf::kXLabel, keys::label_key(shard_, label, uuid));
      add_to_group(storage::ElementKind::kNode, uuid, node.group_id, label);
    }
    for (const Key& entry : index_entries_for_node(shard_, node)) put(Cf::kXRange, entry);
    add_to_pack(storage::ElementKind::kNode, uuid, node.acl_tag);
    add_text(uuid, &node);
  }

  void add(const pb::EdgeRecord& edge) {
    const Uuid16 uuid = *Uuid16::from_bytes(edge.edge_uuid);
    must(put_edge_rows({txn_, target_, shard_}, edge, sides_of(edge, uuid)));
    for (const Key& entry : index_entries_for_edge(shard_, edge)) put(Cf::kXRange, entry);
    add_to_pack(storage::ElementKind::kEdge, uuid, edge.acl_tag);
    for (const Bytes& episode : edge.episodes) {
      put(Cf::kRefIndex, keys::ref_key(shard_, *Uuid16::from_bytes(episode), uuid));
    }
    add_text(uuid, &edge);
  }

  void add_to_group(storage::ElementKind kind, const Uuid16& uuid, std::string_view group_id,
                    uint16_t label) {
    put(Cf::kXGroup, keys::group_key(shard_, storage::group_digest(group_id), kind, label, uuid));
  }

  void add_to_pack(storage::ElementKind kind, const Uuid16& uuid, ByteView acl_tag) {
    const auto tag = AclTag::from_bytes(acl_tag);
    if (tag->kind != AclTag::Kind::kPackScope) return;
    put(Cf::kPackIndex, keys::pack_record_key(shard_, tag->id, kind, uuid));
  }

  void add_text(const Uuid16& uuid, ElementRef element) {
    const auto field = fields::field_of(element);
    if (!field) return;
    const Bytes length = keys::stat_doclen_key(shard_, *field, uuid).to_bytes();
    if (!stored_.contains({Cf::kTStat, length})) return;
    must(maintain_postings({txn_, target_, shard_}, uuid, {}, element));
  }

  const ShardRows& stored_;
  const Store& target_;
  const uint32_t shard_;
  rivize::Txn txn_;
};

}  // namespace

std::vector<std::string> wrong_derived_rows(const Store& store, uint32_t shard) {
  const ShardRows stored = storage::shard_rows(store, shard);
  const storage::TestStore scratch;
  const ShardRows expected = Derivation(stored, *scratch, shard).run();

  std::vector<std::string> wrong;
  const auto report = [&](const ShardRows& rows, const ShardRows& others, std::string_view what) {
    for (const auto& [place, value] : rows) {
      const auto& [family, key] = place;
      const auto other = others.find(place);
      if (!kDerivedFamilies.contains(family) || (other != others.end() && other->second == value)) {
        continue;
      }
      wrong.push_back(fmt::format("{} {} {}: {}", what, storage::family_name(family), to_hex(key),
                                  to_hex(value)));
    }
  };
  report(stored, expected, "stored");
  report(expected, stored, "expected");
  return wrong;
}

}  // namespace kelbrant::graph
