#include "graph/records.h"

#include "graph/rows.h"
#include "storage/scan.h"

namespace kelbrant::graph {

Result<std::optional<pb::NodeRecord>> get_node(rivize::Txn& txn, const Store& store, uint32_t shard,
                                               const Uuid16& node) {
  return get_record<pb::NodeRecord>(txn, store[Cf::kGNode], keys::node_key(shard, node));
}

Result<std::optional<pb::EdgeRecord>> get_edge(rivize::Txn& txn, const Store& store, uint32_t shard,
                                               const Uuid16& edge) {
  return get_record<pb::EdgeRecord>(txn, store[Cf::kGEdge], keys::edge_key(shard, edge));
}

Result<bool> has_node(rivize::Txn& txn, const Store& store, uint32_t shard, const Uuid16& node) {
  return TRY(txn.find(store[Cf::kGNode], keys::node_key(shard, node))).has_value();
}

Result<bool> has_element(rivize::Txn& txn, const Store& store, uint32_t shard,
                         const Uuid16& element) {
  return TRY(has_node(txn, store, shard, element)) ||
         TRY(txn.find(store[Cf::kGEdge], keys::edge_key(shard, element))).has_value();
}

Result<std::vector<Uuid16>> scan_label(rivize::Txn& txn, const Store& store, uint32_t shard,
                                       uint16_t label) {
  std::vector<Uuid16> nodes;
  const auto list = [&](ByteView key, ByteView) -> Result<> {
    const std::optional<Uuid16> node = keys::trailing_uuid(key);
    if (!node) return fail(GraphError::malformed("key shorter than a uuid"));
    nodes.push_back(*node);
    return {};
  };
  TRY(storage::scan_prefix(txn, store[Cf::kXLabel], keys::label_prefix(shard, label), list));
  return nodes;
}

Result<std::optional<Uuid16>> get_unique_entity(const Store& store, uint32_t shard,
                                                std::string_view group_id, std::string_view name) {
  rivize::Txn txn = store.begin();
  const std::optional<ByteView> entry =
      TRY(txn.find(store[Cf::kXRange], keys::unique_entity_key(shard, group_id, name)));
  if (!entry) return std::nullopt;
  const std::optional<Uuid16> entity = Uuid16::from_bytes(*entry);
  if (!entity) return fail(GraphError::malformed("uniqueness-index value is not 16 bytes"));
  if (!TRY(txn.find(store[Cf::kGNode], keys::node_key(shard, *entity)))) return std::nullopt;
  return entity;
}

}  // namespace kelbrant::graph
