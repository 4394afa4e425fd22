#include "graph/records.h"

#include <utility>
#include <vector>

#include "graph/rows.h"

namespace kelbrant::graph {

Result<std::optional<pb::NodeRecord>> get_node(const ShardView& at, const Uuid16& node) {
  return get_record<pb::NodeRecord>(at.txn, at.store[Cf::kGNode], keys::node_key(at.shard, node));
}

Result<std::optional<pb::EdgeRecord>> get_edge(const ShardView& at, const Uuid16& edge) {
  return get_record<pb::EdgeRecord>(at.txn, at.store[Cf::kGEdge], keys::edge_key(at.shard, edge));
}

Result<bool> has_node(const ShardView& at, const Uuid16& node) {
  return TRY(at.find(Cf::kGNode, keys::node_key(at.shard, node))).has_value();
}

Result<bool> has_element(const ShardView& at, const Uuid16& element) {
  return TRY(has_node(at, element)) ||
         TRY(at.find(Cf::kGEdge, keys::edge_key(at.shard, element))).has_value();
}

Result<> scan_group(
    const ShardView& at, const GroupList& list,
    FunctionRef<Result<storage::Walk>(const Uuid16& element, ByteView record)> visit) {
  using storage::Walk;
  const bool is_node = list.kind == storage::ElementKind::kNode;
  rivize::ColumnFamily& records = at.store[is_node ? Cf::kGNode : Cf::kGEdge];
  // Prefetched page by page, because the records are spread over the whole shard.
  std::vector<Key> page;
  const auto visit_page = [&]() -> Result<Walk> {
    at.txn.prefetch(records, std::vector<ByteView>(page.begin(), page.end()));
    for (const Key& key : std::exchange(page, {})) {
      const auto record = TRY(at.txn.find(records, key));
      if (record && TRY(visit(*keys::uuid_from_key(key), *record)) == Walk::kStop) {
        return Walk::kStop;
      }
    }
    return Walk::kContinue;
  };
  const storage::GroupDigest group = storage::group_digest(list.group_id);
  const Key prefix = keys::group_prefix(at.shard, group, list.kind, list.label);
  const Key start =
      list.after ? keys::group_key(at.shard, group, list.kind, list.label, *list.after) : prefix;
  TRY(storage::scan_prefix_after(
      at.txn, at.store[Cf::kXGroup], prefix, start, [&](ByteView key, ByteView) -> Result<Walk> {
        const auto element = keys::trailing_uuid(key);
        if (!element) {
          return fail(malformed("key shorter than a uuid"));
        }
        page.push_back(keys::uuid_key(at.shard, *element));
        return page.size() < rivize::Txn::kPrefetchedKeys ? Walk::kContinue : visit_page();
      }));
  TRY(visit_page());
  return {};
}

Result<std::optional<Uuid16>> get_unique_entity(const Store& store, uint32_t shard,
                                                std::string_view group_id, std::string_view name) {
  rivize::Txn txn = store.begin();
  const std::optional<ByteView> entry =
      TRY(txn.find(store[Cf::kXRange], keys::unique_entity_key(shard, group_id, name)));
  if (!entry) return std::nullopt;
  const std::optional<Uuid16> entity = Uuid16::from_bytes(*entry);
  if (!entity) return fail(malformed("uniqueness-index value is not 16 bytes"));
  if (!TRY(txn.find(store[Cf::kGNode], keys::node_key(shard, *entity)))) return std::nullopt;
  return entity;
}

}  // namespace kelbrant::graph
