#include "authz/encoding/content_id.h"

#include <array>
#include <cmath>
#include <string_view>
#include <utility>

#include "base/hash/blake3.h"
#include "base/result.h"
#include "settings/catalog.h"

namespace kelbrant::authz {
namespace {

std::string_view content_context(MediaClass media_class) {
  switch (media_class) {
    case MediaClass::kText:
      return "kelbrant:content:v2:text";
    case MediaClass::kJson:
      return "kelbrant:content:v2:json";
    case MediaClass::kMessage:
      return "kelbrant:content:v2:message";
    case MediaClass::kBinary:
      return "kelbrant:content:v2:binary";
  }
  std::unreachable();
}

}  // namespace

Bytes content_id_from_canonical(MediaClass media_class, ByteView canonical) {
  return Bytes(as_view(blake3_derive_key(content_context(media_class), canonical)));
}

DerivedContent derive(MediaClass media_class, ByteView raw) {
  Bytes canonical = canonicalize(media_class, raw);
  Bytes content_id = content_id_from_canonical(media_class, canonical);
  const KDoc k_doc = blake3_derive_key("kelbrant:pop:v1", canonical);
  return {std::move(canonical), std::move(content_id), k_doc};
}

storage::Uuid16 content_node_uuid(ByteView content_id) {
  return storage::Uuid16::from_digest(blake3_derive_key("kelbrant:document:v1", content_id));
}

storage::Uuid16 private_content_node_uuid(ByteView content_id, std::string_view group_id) {
  INVARIANT(content_id.size() == kContentIdSize, "a content id has 32 bytes");
  return storage::Uuid16::from_digest(
      blake3_derive_key("kelbrant:private-document:v1", Bytes(content_id) += group_id));
}

uint64_t content_acl_id(ByteView content_id) {
  INVARIANT(content_id.size() == kContentIdSize, "a content id has 32 bytes");
  return load_be<uint64_t>(content_id.data());
}

Entropy classify(ByteView canonical) {
  constexpr size_t kMinSize = settings::constant("authz.possession.entropy_floor_bytes");
  constexpr double kMinBitsPerByte = 3;
  if (canonical.size() < kMinSize) return Entropy::kLow;
  std::array<uint64_t, 256> counts{};
  for (const char c : canonical) ++counts[static_cast<uint8_t>(c)];
  double bits = 0;
  for (const uint64_t count : counts) {
    if (count == 0) continue;
    const double share = static_cast<double>(count) / static_cast<double>(canonical.size());
    bits -= share * std::log2(share);
  }
  return bits < kMinBitsPerByte ? Entropy::kLow : Entropy::kSufficient;
}

}  // namespace kelbrant::authz
