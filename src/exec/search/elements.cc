#include "exec/search/elements.h"

#include <algorithm>
#include <utility>

#include "graph/apply/attributes.h"
#include "graph/attributes.h"
#include "graph/builtins/names.h"
#include "storage/keys.h"
#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::exec::search {
namespace {

using storage::Cf;
namespace keys = storage::keys;

constexpr Cf kFollowed[] = {Cf::kGNode, Cf::kGEdge, Cf::kGOut, Cf::kGIn};

pb::SourceClass source_class_of(const graph::Attributes& attributes) {
  const int64_t* const number = graph::integer_at(attributes, graph::kOriginClass);
  return static_cast<pb::SourceClass>(number ? static_cast<int32_t>(*number) : 0);
}

}  // namespace

NodeFields::NodeFields(const pb::NodeRecord& record)
    : access(graph::RecordAccess::of(record)),
      created_at_us(record.created_at_us),
      source_class(source_class_of(record.attributes)),
      is_episode(std::ranges::find(record.labels, graph::labels::kEpisodic) != record.labels.end()),
      is_answer(!graph::is_true(record.attributes, graph::kSpeculative) &&
                !graph::is_superseded(record)) {
  if (const pb::PValue* valid = record.attributes.get(graph::kValidAt)) {
    if (const int64_t* number = valid->kind.int_value()) valid_at_us = *number;
    if (const int64_t* time = valid->kind.timestamp_us()) valid_at_us = *time;
  }
}

EdgeFields::EdgeFields(const pb::EdgeRecord& record)
    : access(graph::RecordAccess::of(record)),
      t_created_us(record.t_created_us),
      t_expired_us(record.t_expired_us),
      t_valid_us(record.t_valid_us),
      t_invalid_us(record.t_invalid_us),
      etype(record.etype),
      source_class(source_class_of(record.attributes)),
      hebbian_weight(std::max(0.0F, graph::hebbian_weight_of(record.attributes))),
      is_answer(!record.attributes.contains(graph::kConsolidatedAt)) {
  const std::string* const conflict = graph::text_at(record.attributes, graph::kConflictRef);
  has_conflict = conflict && !conflict->empty();
}

// --- The cache ---

std::shared_ptr<ElementCache> ElementCache::follow(graph::Feed& feed, size_t bytes) {
  const std::shared_ptr<ElementCache> cache(new ElementCache(bytes));
  feed.follow(kFollowed, cache);
  return cache;
}

// What a hash table spends on an entry, besides the value.
constexpr size_t kEntryBytes = 96;

void ElementCache::put(const Uuid16& uuid, const NodeFields& node, uint64_t moment) {
  nodes_.put(uuid, node, sizeof(NodeFields) + kEntryBytes, moment);
}

void ElementCache::put(const Uuid16& uuid, const EdgeFields& edge, uint64_t moment) {
  edges_.put(uuid, edge, sizeof(EdgeFields) + kEntryBytes, moment);
}

void ElementCache::put(const Uuid16& node, std::shared_ptr<const Links> links, uint64_t moment) {
  const size_t bytes = links->size() * sizeof(Link) + kEntryBytes;
  links_.put(node, std::move(links), bytes, moment);
}

void ElementCache::on_commit(uint64_t /*applied_index*/,
                             std::span<const graph::RowChange> changes) {
  // The commit is visible already, so whoever takes this moment reads the new rows. Elements read
  // before are refused by `put`, or dropped here.
  const uint64_t moment = moment_.fetch_add(1, std::memory_order_acq_rel) + 1;
  for (const graph::RowChange& row : changes) {
    if (row.family == Cf::kGNode) {
      if (const auto node = keys::uuid_from_key(row.key)) nodes_.drop(*node, moment);
    } else if (row.family == Cf::kGOut || row.family == Cf::kGIn) {
      if (const auto adjacency = keys::parse_out_key(row.key)) links_.drop(adjacency->node, moment);
    } else if (row.family == Cf::kGEdge) {
      if (const auto edge = keys::uuid_from_key(row.key)) edges_.drop(*edge, moment);
      // The links of a deleted edge are dropped with its adjacency rows.
      if (!row.value) continue;
      const auto ends = wire::decode<pb::EdgeEndsProjection>(*row.value);
      if (!ends) continue;
      for (const ByteView end : {ends->src, ends->dst}) {
        if (const auto node = Uuid16::from_bytes(end)) links_.drop(*node, moment);
      }
    }
  }
}

void ElementCache::on_replaced() {
  const uint64_t moment = moment_.fetch_add(1, std::memory_order_acq_rel) + 1;
  nodes_.drop_all(moment);
  edges_.drop_all(moment);
  links_.drop_all(moment);
}

template <typename T, size_t kParts>
std::optional<T> ElementCache::Table<T, kParts>::find(const Uuid16& uuid) {
  Part& part = part_of(uuid);
  Map forgotten;
  const MutexLock lock(part.mutex);
  if (const auto found = part.young.find(uuid); found != part.young.end()) {
    return found->second.value;
  }
  auto used = part.old.extract(uuid);
  if (used.empty()) return std::nullopt;
  const size_t bytes = used.mapped().bytes;
  forgotten = make_room(part, bytes);
  part.young_bytes += bytes;
  return part.young.insert(std::move(used)).position->second.value;
}

template <typename T, size_t kParts>
void ElementCache::Table<T, kParts>::put(const Uuid16& uuid, T value, size_t bytes,
                                         uint64_t moment) {
  if (bytes > half_of_part_) return;
  Part& part = part_of(uuid);
  Map forgotten;
  const MutexLock lock(part.mutex);
  if (last_change(part, uuid) > moment) return;
  forgotten = make_room(part, bytes);
  if (part.young.try_emplace(uuid, std::move(value), bytes).second) part.young_bytes += bytes;
}

template <typename T, size_t kParts>
auto ElementCache::Table<T, kParts>::make_room(Part& part, size_t bytes) -> Map {
  if (part.young_bytes + bytes <= half_of_part_) return {};
  part.young_bytes = 0;
  return std::exchange(part.old, std::exchange(part.young, {}));
}

template <typename T, size_t kParts>
void ElementCache::Table<T, kParts>::drop(const Uuid16& uuid, uint64_t moment) {
  Part& part = part_of(uuid);
  const MutexLock lock(part.mutex);
  last_change(part, uuid) = moment;
  if (const auto found = part.young.find(uuid); found != part.young.end()) {
    part.young_bytes -= found->second.bytes;
    part.young.erase(found);
  }
  part.old.erase(uuid);
}

template <typename T, size_t kParts>
void ElementCache::Table<T, kParts>::drop_all(uint64_t moment) {
  for (Part& part : parts_) {
    const MutexLock lock(part.mutex);
    part.last_changes.fill(moment);
    part.young.clear();
    part.old.clear();
    part.young_bytes = 0;
  }
}

// The header's functions use them.
template class ElementCache::Table<NodeFields, 128>;
template class ElementCache::Table<EdgeFields, 128>;
template class ElementCache::Table<std::shared_ptr<const Links>, 32>;

}  // namespace kelbrant::exec::search
