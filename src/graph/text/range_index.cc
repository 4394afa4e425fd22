#include "graph/text/range_index.h"

#include <algorithm>
#include <optional>

#include "graph/builtins/range_indexes.h"
#include "storage/ordval.h"
#include "storage/pvalue.h"

namespace kelbrant::graph {
namespace {

using storage::ElementKind;
using storage::Key;

// A value as it stands in a key; nothing if it is not indexed.
using Ordval = std::optional<Bytes>;

Ordval of_value(const storage::Value& value) {
  auto encoded = storage::ordval::encode(value);
  return encoded ? Ordval(*std::move(encoded)) : std::nullopt;
}

Ordval of_text(std::string_view text) {
  return text.empty() ? Ordval() : storage::ordval::encode_string(text);
}

Ordval of_time(std::optional<int64_t> us) {
  return us ? of_value(storage::Value(storage::Timestamp{*us})) : std::nullopt;
}

Ordval of_creation_time(int64_t us) { return us == 0 ? std::nullopt : of_time(us); }

Ordval property_of(const pb::NodeRecord& node, std::string_view property) {
  if (property == "group_id") return of_text(node.group_id);
  if (property == "name") return of_text(node.name);
  if (property == "created_at") return of_creation_time(node.created_at_us);
  const pb::PValue* attribute = node.attributes.get(property);
  if (!attribute) return std::nullopt;
  const auto value = storage::from_pvalue(*attribute);
  return value ? of_value(*value) : std::nullopt;
}

Ordval property_of(const pb::EdgeRecord& edge, std::string_view property) {
  if (property == "group_id") return of_text(edge.group_id);
  if (property == "name") return of_text(edge.name);
  if (property == "created_at") return of_creation_time(edge.t_created_us);
  if (property == "valid_at") return of_time(edge.t_valid_us);
  if (property == "expired_at") return of_time(edge.t_expired_us);
  if (property == "invalid_at") return of_time(edge.t_invalid_us);
  return std::nullopt;
}

template <typename Record>
std::vector<Key> index_entries(uint32_t shard, const Record& record, ElementKind kind,
                               std::span<const RangeIndex> indexes, ByteView uuid_bytes,
                               std::span<const uint32_t> labels_or_type) {
  const auto uuid = storage::Uuid16::from_bytes(uuid_bytes);
  if (!uuid) return {};
  std::vector<Key> entries;
  for (const RangeIndex& index : indexes) {
    if (std::ranges::count(labels_or_type, index.applies_to) == 0) continue;
    if (const Ordval value = property_of(record, index.property)) {
      entries.push_back(storage::keys::range_key(shard, index.id, *value, kind, *uuid));
    }
  }
  return entries;
}

// Quadratic, which beats hashing for the dozen entries that an element can have.
std::vector<Key> without(std::span<const Key> keys, std::span<const Key> others) {
  std::vector<Key> rest;
  for (const Key& key : keys) {
    if (std::ranges::find(others, key) == others.end()) rest.push_back(key);
  }
  return rest;
}

}  // namespace

std::vector<Key> index_entries_for_node(uint32_t shard, const pb::NodeRecord& node) {
  return index_entries(shard, node, ElementKind::kNode, kNodeIndexes, node.uuid, node.labels);
}

std::vector<Key> index_entries_for_edge(uint32_t shard, const pb::EdgeRecord& edge) {
  std::vector<Key> entries = index_entries(shard, edge, ElementKind::kEdge, kEdgeIndexes,
                                           edge.edge_uuid, {&edge.etype, 1});
  const auto uuid = storage::Uuid16::from_bytes(edge.edge_uuid);
  const auto source = storage::Uuid16::from_bytes(edge.src);
  if (edge.etype == etypes::kRelatesTo && uuid && source) {
    entries.push_back(
        storage::keys::relation_key(shard, *source, edge.name, edge.t_invalid_us, *uuid));
  }
  return entries;
}

EntryDiff entry_diff(std::span<const Key> before, std::span<const Key> after) {
  return {.to_delete = without(before, after), .to_add = without(after, before)};
}

}  // namespace kelbrant::graph
