#include "storage/ordval.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace kelbrant::storage::ordval {
namespace {

// Timestamps sort before strings, unlike their kinds.
enum Tag : char { kNull = 0, kBool = 1, kInt = 2, kFloat = 3, kTimestamp = 4, kString = 5 };

constexpr uint64_t kSignBit = uint64_t{1} << 63;

Bytes tagged(Tag tag, uint64_t body) {
  Bytes out(1, tag);
  append_be(out, body);
  return out;
}

uint64_t ordered_bits(int64_t number) { return static_cast<uint64_t>(number) ^ kSignBit; }

// The bits of a negative float grow as the number falls, so all of them are inverted.
uint64_t ordered_bits(double number) {
  const auto bits = std::bit_cast<uint64_t>(number);
  return (bits & kSignBit) ? ~bits : bits | kSignBit;
}

}  // namespace

Bytes encode_string(std::string_view text) {
  Bytes out;
  out.reserve(text.size() + std::ranges::count(text, '\0') + 3);
  out += kString;
  for (const char byte : text) {
    out += byte;
    if (byte == '\0') out += '\xff';
  }
  // The end sorts below an escaped zero and below every other byte.
  out += '\0';
  out += '\1';
  return out;
}

kelbrant::Result<Bytes, Unordered> encode(const Value& value) {
  if (value.kind() == Value::Kind::kNull) return Bytes(1, kNull);
  if (const auto* flag = value.get_if<bool>()) return Bytes{kBool, *flag};
  if (const auto* number = value.get_if<int64_t>()) return tagged(kInt, ordered_bits(*number));
  if (const auto* number = value.get_if<double>()) return tagged(kFloat, ordered_bits(*number));
  if (const auto* time = value.get_if<Timestamp>()) {
    return tagged(kTimestamp, ordered_bits(time->us));
  }
  if (const auto* text = value.get_if<std::string>()) return encode_string(*text);
  return fail(Unordered{value.kind()});
}

}  // namespace kelbrant::storage::ordval
