#include "authz/content_id.h"

#include "base/blake3.h"
#include "base/result.h"

namespace kelbrant::authz {

storage::Uuid16 content_node_uuid(ByteView content_id) {
  return storage::Uuid16::from_digest(blake3_derive_key("kelbrant:document:v1", content_id));
}

uint64_t content_acl_id(ByteView content_id) {
  INVARIANT(content_id.size() == kContentIdSize, "a content id has 32 bytes");
  return load_be<uint64_t>(content_id.data());
}

}  // namespace kelbrant::authz
