#include "storage/uuid.h"

#include <algorithm>

#include <unistd.h>

#include "base/result.h"
#include "base/text/hex.h"

namespace kelbrant::storage {
namespace {

constexpr size_t kDigits = 2 * Uuid16::kSize;
constexpr size_t kHyphens[] = {8, 13, 18, 23};
constexpr size_t kTextSize = kDigits + std::size(kHyphens);

}  // namespace

std::string uuid_text(const Uuid16& uuid) {
  std::string text = to_hex(uuid.view());
  for (const size_t place : kHyphens) text.insert(place, 1, '-');
  return text;
}

std::optional<Uuid16> parse_uuid(std::string_view text) {
  constexpr std::string_view kUrn = "urn:uuid:";
  if (text.starts_with(kUrn)) {
    text.remove_prefix(kUrn.size());
    if (text.size() != kTextSize) return std::nullopt;
  } else if (text.size() == kTextSize + 2 && text.starts_with('{') && text.ends_with('}')) {
    text = text.substr(1, kTextSize);
  }

  const bool has_hyphens = text.size() == kTextSize;
  if (!has_hyphens && text.size() != kDigits) return std::nullopt;
  Uuid16 uuid;
  size_t at = 0;
  for (uint8_t& byte : uuid.bytes) {
    if (has_hyphens && std::ranges::count(kHyphens, at) > 0 && text[at++] != '-') {
      return std::nullopt;
    }
    const int high = hex_digit(text[at++]);
    const int low = hex_digit(text[at++]);
    if (high < 0 || low < 0) return std::nullopt;
    byte = static_cast<uint8_t>(high << 4 | low);
  }
  return uuid;
}

Uuid16 random_uuid() {
  Uuid16 uuid;
  INVARIANT(getentropy(uuid.bytes.data(), Uuid16::kSize) == 0,
            "the operating system provides random bytes");
  uuid.bytes[6] = 0x40 | (uuid.bytes[6] & 0x0f);
  uuid.bytes[8] = 0x80 | (uuid.bytes[8] & 0x3f);
  return uuid;
}

}  // namespace kelbrant::storage
