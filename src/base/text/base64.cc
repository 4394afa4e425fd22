#include "base/text/base64.h"

#include <array>
#include <cstdint>

namespace kelbrant {
namespace {

constexpr std::string_view kAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto kDigitValues = [] {
  std::array<int8_t, 256> values;
  values.fill(-1);
  for (size_t i = 0; i < kAlphabet.size(); ++i) values[kAlphabet[i]] = static_cast<int8_t>(i);
  return values;
}();

}  // namespace

std::string to_base64_unpadded(ByteView bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  uint32_t bits = 0;
  int count = 0;
  for (const uint8_t byte : bytes) {
    bits = bits << 8 | byte;
    for (count += 8; count >= 6; count -= 6) text += kAlphabet[bits >> (count - 6) & 63];
  }
  if (count > 0) text += kAlphabet[bits << (6 - count) & 63];
  return text;
}

std::string to_base64(ByteView bytes) {
  std::string text = to_base64_unpadded(bytes);
  text.append(-text.size() % 4, '=');
  return text;
}

std::optional<Bytes> from_base64(std::string_view text) {
  if (text.size() % 4 == 0 && text.ends_with('=')) text.remove_suffix(text.ends_with("==") ? 2 : 1);
  if (text.size() % 4 == 1) return std::nullopt;
  // Four digits at a time are three bytes. What is missing of the last four counts as zeros.
  Bytes digits(text);
  digits.append(-text.size() % 4, kAlphabet[0]);
  Bytes bytes(digits.size() / 4 * 3, '\0');
  char* byte = bytes.data();
  for (auto digit = digits.begin(); digit != digits.end(); digit += 4, byte += 3) {
    const auto value = [&](int place) -> int32_t {
      return kDigitValues[static_cast<uint8_t>(digit[place])];
    };
    const int32_t bits = value(0) << 18 | value(1) << 12 | value(2) << 6 | value(3);
    if (bits < 0) return std::nullopt;
    byte[0] = static_cast<char>(bits >> 16);
    byte[1] = static_cast<char>(bits >> 8);
    byte[2] = static_cast<char>(bits);
  }
  bytes.resize(text.size() * 3 / 4);
  return bytes;
}

}  // namespace kelbrant
