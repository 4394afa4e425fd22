#include "graph/apply/packs/records.h"

#include <limits>

#include "graph/apply/checks.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

std::optional<uint64_t> pack_scope_of(const std::optional<AclTag>& tag) {
  return tag && tag->kind == AclTag::Kind::kPackScope ? std::optional(tag->id) : std::nullopt;
}

Result<> change_count(uint64_t& count, int delta, std::string_view overflow,
                      std::string_view underflow) {
  if (delta > 0 && count == std::numeric_limits<uint64_t>::max()) {
    return fail(invalid_batch(overflow));
  }
  if (delta < 0 && count == 0) return fail(malformed(underflow));
  count += delta;
  return {};
}

}  // namespace

bool is_of_pack(ByteView acl_tag) {
  const auto tag = AclTag::from_bytes(acl_tag);
  return tag && tag->kind == AclTag::Kind::kPackScope;
}

Result<> maintain_pack_record_index(ApplyContext& ctx, storage::ElementKind kind,
                                    const Uuid16& element, std::optional<ByteView> tag_before,
                                    std::optional<ByteView> tag_after) {
  std::optional<AclTag> before;
  std::optional<AclTag> after;
  if (tag_before) before = TRY(stored_acl_tag(*tag_before));
  if (tag_after) after = TRY(checked_acl_tag(*tag_after));

  const std::optional<uint64_t> old_scope = pack_scope_of(before);
  const std::optional<uint64_t> new_scope = pack_scope_of(after);
  if (old_scope == new_scope) return {};
  rivize::ColumnFamily& packs = ctx.store[Cf::kPackIndex];
  if (old_scope) {
    TRY(ctx.txn.remove(packs, keys::pack_record_key(ctx.shard, *old_scope, kind, element)));
  }
  if (new_scope) {
    TRY(ctx.txn.put(packs, keys::pack_record_key(ctx.shard, *new_scope, kind, element), {}));
  }
  return {};
}

Result<> update_pack_scope_counts(ApplyContext& ctx, const AclTag& tag, int node_delta,
                                  int edge_delta) {
  if (tag.kind != AclTag::Kind::kPackScope) return {};
  auto counts = TRY(read_pack_scope_counts_in_txn(ctx, tag.id));
  TRY(change_count(counts.nodes, node_delta, "Pack node count overflow",
                   "Pack node count underflow"));
  TRY(change_count(counts.edges, edge_delta, "Pack edge count overflow",
                   "Pack edge count underflow"));
  const Key key = keys::pack_scope_counts_key(ctx.shard, tag.id);
  if (counts == PackScopeCounts()) return ctx.txn.remove(ctx.store[Cf::kSMeta], key);
  return ctx.txn.put(ctx.store[Cf::kSMeta], key, Key::of(counts.nodes, counts.edges));
}

Result<PackScopeCounts> read_pack_scope_counts_in_txn(const ShardView& at, uint64_t scope) {
  const auto row = TRY(at.find(Cf::kSMeta, keys::pack_scope_counts_key(at.shard, scope)));
  if (!row) return PackScopeCounts();
  if (row->size() != 2 * sizeof(uint64_t)) {
    return fail(malformed("Pack scope count row is not 16 bytes"));
  }
  return PackScopeCounts{load_be<uint64_t>(&(*row)[0]), load_be<uint64_t>(&(*row)[8])};
}

Result<PackScopeCounts> read_pack_scope_counts(const Store& store, uint32_t shard, uint64_t scope) {
  rivize::Txn txn = store.begin();
  return read_pack_scope_counts_in_txn({txn, store, shard}, scope);
}

Result<bool> has_pack_records(const Store& store, uint32_t shard, std::string_view group_id) {
  rivize::Txn txn = store.begin();
  rivize::Iterator rows =
      storage::key_iterator(txn, store[Cf::kPackIndex], Key::of(shard, keys::tag::Pack::kRecord));
  rows.seek_to_first();
  while (rows.valid()) {
    if (group_id.empty()) return true;
    const auto listed = keys::parse_pack_record_key(rows.key());
    if (!listed) return fail(malformed("Pack inventory key"));
    const auto node = TRY(stored_node({txn, store, shard}, listed->element));
    const auto edge = TRY(stored_edge({txn, store, shard}, listed->element));
    if ((node && node->group_id == group_id) || (edge && edge->group_id == group_id)) return true;
    // All records of a scope have one group.
    const auto next_scope = storage::prefix_end(keys::pack_record_prefix(shard, listed->scope));
    if (!next_scope) break;
    rows.seek(*next_scope);
  }
  TRY(rows.status());
  return false;
}

Result<bool> pack_scope_inventory_is_empty_in_txn(const ShardView& at, uint64_t scope) {
  for (const Key& prefix :
       {keys::pack_record_prefix(at.shard, scope), keys::pack_artifact_prefix(at.shard, scope)}) {
    rivize::Iterator rows = storage::key_iterator(at.txn, at.store[Cf::kPackIndex], prefix);
    rows.seek_to_first();
    TRY(rows.status());
    if (rows.valid()) return false;
  }
  return true;
}

Result<bool> pack_scope_inventory_is_empty(const Store& store, uint32_t shard, uint64_t scope) {
  rivize::Txn txn = store.begin();
  return pack_scope_inventory_is_empty_in_txn({txn, store, shard}, scope);
}

}  // namespace kelbrant::graph
