#include "graph/identity.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "base/hash/blake3.h"

namespace kelbrant::graph::identity {

Uuid16 uuid_of_parts(std::string_view tag, std::initializer_list<ByteView> parts) {
  Blake3 hash;
  hash.update(tag);
  for (const ByteView part : parts) hash.update(Key::of(uint64_t{part.size()})).update(part);
  return Uuid16::from_digest(hash.finalize());
}

Uuid16 link_edge_uuid(std::string_view tag, const Uuid16& a, const Uuid16& b, ByteView payload) {
  return Uuid16::from_digest(blake3(Key::of(tag, a, b, uint64_t{payload.size()}, payload)));
}

Uuid16 fact_edge_uuid(const Uuid16& source, const Uuid16& target, std::string_view relation) {
  return link_edge_uuid("kelbrant.enrich.fact.v1", source, target, relation);
}

std::vector<Bytes> merged_episode_provenance(std::vector<Bytes> episodes,
                                             std::span<const Bytes> others) {
  episodes.insert(episodes.end(), others.begin(), others.end());
  std::ranges::sort(episodes);
  episodes.erase(std::ranges::unique(episodes).begin(), episodes.end());
  return episodes;
}

std::vector<Bytes> merged_episode_provenance(std::vector<Bytes> episodes, const Uuid16& other) {
  const Bytes bytes = other.to_bytes();
  return merged_episode_provenance(std::move(episodes), std::span(&bytes, 1));
}

}  // namespace kelbrant::graph::identity
