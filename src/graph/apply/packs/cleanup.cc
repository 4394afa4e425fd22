#include "graph/apply/packs/cleanup.h"

#include "base/hash/blake3.h"
#include "graph/apply/checks.h"
#include "graph/apply/elements.h"
#include "graph/apply/packs/records.h"
#include "graph/text/bm25.h"
#include "storage/scan.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

using storage::ElementKind;

struct Faults {
  std::string_view missing;
  std::string_view of_another_pack;
  std::string_view of_another_group;
};
constexpr Faults kNodeFaults{"Pack inventory node missing",
                             "Pack inventory node is outside cleanup authority",
                             "Pack node is outside exact cleanup scope"};
constexpr Faults kEdgeFaults{"Pack inventory edge missing",
                             "Pack inventory edge is outside cleanup authority",
                             "Pack edge is outside exact cleanup scope"};

template <typename Record>
Result<> check_record(const std::optional<Record>& record, uint64_t scope,
                      std::optional<std::string_view> group_id, const Faults& faults) {
  if (!record) return fail(malformed(faults.missing));
  const AclTag pack{AclTag::Kind::kPackScope, scope};
  TRY(require(TRY(stored_acl_tag(record->acl_tag)) == pack, faults.of_another_pack));
  return require(!group_id || record->group_id == *group_id, faults.of_another_group);
}

// What the inventory lists.
Result<PackScopeCounts> count_listed(ApplyContext& ctx, uint64_t scope) {
  PackScopeCounts listed;
  const auto count = [&](ByteView key, ByteView value) -> Result<> {
    if (!value.empty()) return fail(malformed("Pack inventory value"));
    const auto record = keys::parse_pack_record_key(key);
    if (!record) return fail(malformed("Pack inventory key"));
    ++(record->kind == ElementKind::kNode ? listed.nodes : listed.edges);
    return {};
  };
  TRY(storage::scan_prefix(ctx.txn, ctx.store[Cf::kPackIndex],
                           keys::pack_record_prefix(ctx.shard, scope), count));
  return listed;
}

Key receipt_key(uint32_t shard, const pb::EffectsBatch& batch) {
  return keys::pack_cleanup_receipt_key(shard, blake3(wire::encode(batch)));
}

}  // namespace

Result<> delete_pack_record(ApplyContext& ctx, const keys::PackRecordKey& listed,
                            std::optional<std::string_view> group_id) {
  const Uuid16& element = listed.element;
  if (listed.kind == ElementKind::kEdge) {
    TRY(check_record(TRY(stored_edge(ctx, element)), listed.scope, group_id, kEdgeFaults));
    TRY(delete_edge_by_uuid(ctx, element, Remains::kNothing));
  } else {
    TRY(check_record(TRY(stored_node(ctx, element)), listed.scope, group_id, kNodeFaults));
    TRY(delete_node(ctx, {.uuid = element.to_bytes()}));
  }
  return delete_docid(ctx, element);
}

Result<> finish_pack_cleanup(ApplyContext& ctx, const pb::WipeData& wipe) {
  const uint64_t scope = wipe.pack_scope_id;
  const auto counts = [&] { return read_pack_scope_counts_in_txn(ctx, scope); };
  if (TRY(count_listed(ctx, scope)) != TRY(counts())) {
    return fail(malformed("Pack inventory/count mismatch"));
  }

  rivize::ColumnFamily& packs = ctx.store[Cf::kPackIndex];
  for (const ElementKind kind : {ElementKind::kEdge, ElementKind::kNode}) {
    const Key records = keys::pack_record_prefix(ctx.shard, scope, kind);
    const auto remove = [&](ByteView key, ByteView) -> Result<> {
      TRY(delete_pack_record(ctx, *keys::parse_pack_record_key(key), wipe.group_id));
      return check_writes(ctx);
    };
    TRY(storage::scan_prefix(ctx.txn, packs, records, remove));
  }
  const Key file = keys::pack_artifact_prefix(ctx.shard, scope);
  TRY(storage::scan(
      storage::key_iterator(ctx.txn, packs, file),
      [&](ByteView key, ByteView) -> Result<> { return ctx.txn.remove(packs, key); }));

  TRY(ctx.txn.remove(ctx.store[Cf::kCoherence],
                     keys::coherence_key(ctx.shard, storage::group_digest(wipe.group_id))));

  if (TRY(counts()) != PackScopeCounts()) {
    return fail(malformed("Pack cleanup left nonzero authoritative counts"));
  }
  if (!TRY(pack_scope_inventory_is_empty_in_txn(ctx, scope))) {
    return fail(malformed("Pack cleanup left authoritative inventory rows"));
  }
  return {};
}

Result<std::optional<ApplyReply>> read_pack_cleanup_receipt(const ShardView& at,
                                                            const pb::EffectsBatch& batch) {
  const auto row = TRY(at.find(Cf::kSMeta, receipt_key(at.shard, batch)));
  if (!row) return std::nullopt;
  if (row->size() != sizeof(uint64_t) + sizeof(uint32_t)) {
    return fail(malformed("Pack cleanup receipt is not 12 bytes"));
  }
  return ApplyReply{load_be<uint64_t>(&(*row)[0]), load_be<uint32_t>(&(*row)[8])};
}

Result<> record_pack_cleanup_receipt(const ShardView& at, const pb::EffectsBatch& batch,
                                     ApplyReply reply) {
  return at.txn.put(at.store[Cf::kSMeta], receipt_key(at.shard, batch),
                    Key::of(reply.applied_index, reply.effects_applied));
}

}  // namespace kelbrant::graph
