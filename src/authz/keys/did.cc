#include "authz/keys/did.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <span>
#include <utility>

#include <fmt/format.h>

#include "authz/invalid.h"
#include "base/env.h"

namespace kelbrant::authz {
namespace {

constexpr const char* kUnknownMethod = "unknown DID method";
constexpr const char* kInvalidIdSegment = "invalid did:kelbrant id segment";
constexpr const char* kInvalidDidKey = "invalid did:key value";

constexpr std::string_view kGroupPrefix = "did:kelbrant:group:";
constexpr std::string_view kContentPrefix = "did:kelbrant:content:";
constexpr std::string_view kKeyPrefix = "did:key:";
constexpr std::string_view kKeyTextPrefix = "did:key:z";  // z: base58 in the alphabet of Bitcoin

constexpr std::string_view kDigits = "123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";
constexpr uint32_t kBase = 58;

// The multicodec prefix of Ed25519 keys, 0xed as a varint, and then the key.
using TaggedKey = std::array<uint8_t, 2 + sizeof(Ed25519PublicKey)>;
constexpr std::array<uint8_t, 2> kEd25519Tag = {0xed, 0x01};

// All keys have 47 base58 digits: with the fixed prefix they lie between 58⁴⁶ and 58⁴⁷.
constexpr size_t kKeyDigits = 47;

std::string to_base58(TaggedKey bytes) {
  std::string text(kKeyDigits, '\0');
  for (char& digit : std::views::reverse(text)) {
    uint32_t rest = 0;
    for (uint8_t& byte : bytes) {
      const uint32_t value = rest << 8 | byte;
      byte = value / kBase;
      rest = value % kBase;
    }
    digit = kDigits[rest];
  }
  return text;
}

std::optional<TaggedKey> from_base58(std::string_view text) {
  if (text.size() != kKeyDigits) return std::nullopt;
  TaggedKey bytes{};
  for (const char digit : text) {
    const size_t value = kDigits.find(digit);
    if (value == kDigits.npos) return std::nullopt;
    uint32_t carry = value;
    for (uint8_t& byte : std::views::reverse(bytes)) {
      carry += byte * kBase;
      byte = static_cast<uint8_t>(carry);
      carry >>= 8;
    }
    if (carry != 0) return std::nullopt;
  }
  return bytes;
}

}  // namespace

Result<KelbrantDid> KelbrantDid::parse(std::string_view text) {
  for (const auto& [prefix, kind] :
       {std::pair(kGroupPrefix, Kind::kGroup), {kContentPrefix, Kind::kContent}}) {
    if (!text.starts_with(prefix)) continue;
    const std::optional<uint64_t> id = parse_decimal(text.substr(prefix.size()));
    if (!id) return invalid(kInvalidIdSegment);
    return KelbrantDid(kind, {}, *id);
  }
  if (!text.starts_with(kKeyPrefix)) return invalid(kUnknownMethod);
  if (!text.starts_with(kKeyTextPrefix)) return invalid(kInvalidDidKey);
  const auto tagged = from_base58(text.substr(kKeyTextPrefix.size()));
  if (!tagged || !std::ranges::equal(kEd25519Tag, std::span(*tagged).first<2>())) {
    return invalid(kInvalidDidKey);
  }
  Ed25519PublicKey key;
  std::ranges::copy(std::span(*tagged).subspan<2>(), key.begin());
  if (!is_ed25519_public_key(key)) return invalid(kInvalidDidKey);
  return of_key(key);
}

std::string KelbrantDid::to_text() const {
  switch (kind_) {
    case Kind::kGroup:
      return fmt::format("{}{}", kGroupPrefix, id_);
    case Kind::kContent:
      return fmt::format("{}{}", kContentPrefix, id_);
    case Kind::kKey:
      break;
  }
  TaggedKey tagged;
  std::ranges::copy(key_, std::ranges::copy(kEd25519Tag, tagged.begin()).out);
  return fmt::format("{}{}", kKeyTextPrefix, to_base58(tagged));
}

std::optional<storage::AclTag> KelbrantDid::acl_tag() const {
  using Tag = storage::AclTag::Kind;
  if (kind_ == Kind::kKey) return std::nullopt;
  return storage::AclTag{kind_ == Kind::kGroup ? Tag::kGroup : Tag::kContent, id_};
}

}  // namespace kelbrant::authz
