#include "storage/record_memory.h"

#include <string>
#include <vector>

#include "base/bytes.h"

namespace kelbrant::storage {
namespace {

// What each piece of memory takes beyond its size.
constexpr uint64_t kPiece = 16;

// What something has outside of itself.

uint64_t outside(const std::string& text) {
  static const size_t kInPlace = std::string().capacity();
  return text.capacity() > kInPlace ? kPiece + text.capacity() : 0;
}

uint64_t outside(const pb::PValue& value);

uint64_t outside(const wire::Map<std::string, pb::PValue>& map) {
  uint64_t bytes = kPiece;
  for (const auto& entry : map) {
    bytes += sizeof entry + outside(entry.first) + outside(entry.second);
  }
  return bytes;
}

uint64_t outside(const pb::PValue& value) {
  if (const std::string* text = value.kind.string_value()) return outside(*text);
  if (const pb::PMap* map = value.kind.map_value()) {
    return kPiece + sizeof *map + outside(map->entries);
  }
  const pb::PList* const list = value.kind.list_value();
  if (!list) return 0;
  uint64_t bytes = 2 * kPiece + sizeof *list + list->items.capacity() * sizeof(pb::PValue);
  for (const pb::PValue& item : list->items) bytes += outside(item);
  return bytes;
}

uint64_t outside(const std::vector<Bytes>& list) {
  uint64_t bytes = kPiece + list.capacity() * sizeof(Bytes);
  for (const Bytes& item : list) bytes += outside(item);
  return bytes;
}

}  // namespace

uint64_t memory_of(const pb::PValue& value) { return sizeof value + outside(value); }

uint64_t memory_of(const pb::NodeRecord& node) {
  return sizeof node + kPiece + node.labels.capacity() * sizeof(uint32_t) + outside(node.uuid) +
         outside(node.name) + outside(node.group_id) + outside(node.acl_tag) +
         outside(node.summary) + outside(node.attributes);
}

uint64_t memory_of(const pb::EdgeRecord& edge) {
  return sizeof edge + outside(edge.edge_uuid) + outside(edge.src) + outside(edge.dst) +
         outside(edge.name) + outside(edge.fact) + outside(edge.group_id) + outside(edge.acl_tag) +
         outside(edge.episodes) + outside(edge.attributes);
}

}  // namespace kelbrant::storage
