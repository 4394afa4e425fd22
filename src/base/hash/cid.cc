#include "base/hash/cid.h"

#include <array>
#include <optional>
#include <utility>

#include "base/varint.h"

namespace kelbrant {
namespace {

constexpr uint64_t kVersion = 1;

// The first letter of a text names the alphabet of the rest.
constexpr char kBase32Lower = 'b';
constexpr char kBase32Upper = 'B';

constexpr std::string_view kAlphabet = "abcdefghijklmnopqrstuvwxyz234567";

constexpr auto kDigitValues = [] {
  std::array<int8_t, 256> values;
  values.fill(-1);
  for (size_t i = 0; i < kAlphabet.size(); ++i) {
    const char digit = kAlphabet[i];
    values[digit] = static_cast<int8_t>(i);
    if (digit >= 'a') values[digit - 'a' + 'A'] = static_cast<int8_t>(i);
  }
  return values;
}();

std::optional<Bytes> from_base32(std::string_view text) {
  Bytes bytes;
  uint32_t bits = 0;
  int count = 0;
  for (const uint8_t digit : text) {
    if (kDigitValues[digit] < 0) return std::nullopt;
    bits = bits << 5 | kDigitValues[digit];
    count += 5;
    if (count >= 8) bytes += static_cast<char>(bits >> (count -= 8));
  }
  return bytes;
}

// The CID at the start of the bytes.
std::optional<Cid> read(ByteView bytes) {
  const char* at = bytes.data();
  const char* const end = at + bytes.size();
  uint64_t version = 0, codec = 0, hash = 0, size = 0;
  for (uint64_t* number : {&version, &codec, &hash, &size}) {
    at = load_varint(at, end, *number);
    if (at == nullptr) return std::nullopt;
  }
  if (version != kVersion || size > Cid::kMaxDigestSize || size > static_cast<size_t>(end - at)) {
    return std::nullopt;
  }
  return Cid{static_cast<Cid::Codec>(codec), static_cast<Cid::Hash>(hash), Bytes(at, size)};
}

}  // namespace

Result<Cid, CidError> Cid::from_bytes(ByteView bytes) {
  std::optional<Cid> cid = read(bytes);
  if (!cid) return fail(CidError::kInvalid);
  if (cid->to_bytes() != bytes) return fail(CidError::kNotCanonical);
  return std::move(*cid);
}

Result<Cid, CidError> Cid::from_text(std::string_view text) {
  if (!text.starts_with(kBase32Lower) && !text.starts_with(kBase32Upper)) {
    return fail(CidError::kInvalid);
  }
  const std::optional<Bytes> bytes = from_base32(text.substr(1));
  std::optional<Cid> cid = bytes ? read(*bytes) : std::nullopt;
  if (!cid) return fail(CidError::kInvalid);
  if (cid->to_text() != text) return fail(CidError::kNotCanonical);
  return std::move(*cid);
}

Bytes Cid::to_bytes() const {
  Bytes bytes;
  for (const uint64_t number :
       {kVersion, std::to_underlying(codec), std::to_underlying(hash), digest.size()}) {
    append_varint(bytes, number);
  }
  return bytes += digest;
}

std::string Cid::text_of(ByteView bytes) {
  std::string text(1, kBase32Lower);
  uint32_t bits = 0;
  int count = 0;
  for (const uint8_t byte : bytes) {
    bits = bits << 8 | byte;
    for (count += 8; count >= 5; count -= 5) text += kAlphabet[bits >> (count - 5) & 31];
  }
  if (count > 0) text += kAlphabet[bits << (5 - count) & 31];
  return text;
}

}  // namespace kelbrant
