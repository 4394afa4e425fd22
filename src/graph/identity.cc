#include "graph/identity.h"

#include <cstdint>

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

}  // namespace kelbrant::graph::identity
