#include "index/vector/vector_index.h"

#include <algorithm>

namespace kelbrant::index {

std::vector<VectorHit> VectorIndex::search_filtered_by(const VectorQuery& query,
                                                       const graph::AclFilter& filter,
                                                       Admit admit) const {
  const Hnsw* part = nullptr;
  {
    const ReadLock lock(mutex_);
    const auto found = parts_.find(query.vector.size());
    if (found == parts_.end()) return {};
    part = &found->second;
  }
  return part->search_filtered_by(query, filter, admit);
}

std::optional<size_t> VectorIndex::other_length(size_t length) const {
  std::pair<uint64_t, size_t> commonest;
  const ReadLock lock(mutex_);
  for (const auto& [other, part] : parts_) {
    const uint64_t live = part.sizes().live;
    if (live > 0 && other == length) return std::nullopt;
    commonest = std::max(commonest, std::pair(live, other));
  }
  return commonest.first == 0 ? std::nullopt : std::optional(commonest.second);
}

Hnsw::Sizes VectorIndex::sizes() const {
  Hnsw::Sizes sizes;
  const ReadLock lock(mutex_);
  for (const auto& [length, part] : parts_) {
    const Hnsw::Sizes more = part.sizes();
    sizes.nodes += more.nodes;
    sizes.live += more.live;
  }
  return sizes;
}

// --- Changing ---

Hnsw& VectorIndex::part(size_t length, const HnswParams& params) {
  if (const auto found = parts_.find(length); found != parts_.end()) return found->second;
  const WriteLock lock(mutex_);
  return parts_.try_emplace(length, length, newest_, params).first->second;
}

Hnsw* VectorIndex::part_of(const Uuid16& element) {
  const auto newest = newest_.find(element);
  return newest == newest_.end() ? nullptr : &parts_.at(newest->second.dimension);
}

void VectorIndex::insert(std::span<const Hnsw::Element> elements, Team& team) {
  std::map<size_t, std::vector<Hnsw::Element>> by_length;
  for (const Hnsw::Element& element : elements) {
    const size_t length = element.vector.size() / sizeof(float);
    Hnsw* const old = part_of(element.uuid);
    if (old && old->dimension() != length) old->tombstone(element.uuid);
    if (length > 0) by_length[length].push_back(element);
  }
  for (const auto& [length, same] : by_length) part(length).insert(same, team);
}

void VectorIndex::tombstone(const Uuid16& element) {
  if (Hnsw* const part = part_of(element)) part->tombstone(element);
}

void VectorIndex::set_tag(const Uuid16& element, std::optional<AclTag> tag) {
  if (Hnsw* const part = part_of(element)) part->set_tag(element, tag);
}

bool VectorIndex::holds(const Uuid16& element) const {
  const auto newest = newest_.find(element);
  return newest != newest_.end() && parts_.at(newest->second.dimension).holds(element);
}

uint64_t VectorIndex::dirty_count() const {
  uint64_t count = 0;
  for (const auto& [length, part] : parts_) count += part.dirty_count();
  return count;
}

void VectorIndex::set_all_dirty() {
  for (auto& [length, part] : parts_) part.set_all_dirty();
}

bool VectorIndex::load_vector(const Uuid16& element, ByteView vector) {
  const auto part = parts_.find(vector.size() / sizeof(float));
  if (part == parts_.end()) return false;
  const std::optional<uint32_t> id = part->second.newest_id(element);
  if (!id || part->second.node(*id).is_tombstone) return false;
  part->second.load_vector(*id, vector);
  return true;
}

}  // namespace kelbrant::index
