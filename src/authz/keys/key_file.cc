#include "authz/keys/key_file.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "base/files/file.h"
#include "base/text/hex.h"
#include "base/text/text.h"
#include "base/text/utf8.h"

namespace kelbrant::authz {
namespace {

constexpr size_t kMaxKeyFile = 4096;

}  // namespace

// Nothing here goes through a string, since strings are not wiped.
Result<Ed25519SigningKey, KeyFileError> read_key_file(const std::string& path) {
  using Kind = KeyFileError::Kind;
  const auto unreadable = [](const IoError& error) {
    return fail(KeyFileError{Kind::kUnreadable, error.message()});
  };
  const auto file = FileSystem::real().open(path, OpenMode::kRead);
  if (!file) return unreadable(file.error());
  const auto file_size = (*file)->size();
  if (!file_size) return unreadable(file_size.error());
  Secret<kMaxKeyFile> content;
  const auto size =
      (*file)->read_at(0, {reinterpret_cast<char*>(content.bytes.data()), kMaxKeyFile});
  if (!size) return unreadable(size.error());
  const ByteView bytes = content.view().substr(0, *size);

  Seed seed;
  if (bytes.size() == seed.bytes.size()) {
    std::ranges::copy(bytes, seed.bytes.begin());
    return Ed25519SigningKey::from_seed(seed.bytes);
  }
  if (!is_utf8(bytes)) return fail(KeyFileError{Kind::kNoText});
  const std::string_view digits = trim_white_space(bytes);
  if (digits.size() != 2 * seed.bytes.size()) {
    return fail(KeyFileError{Kind::kWrongSize, {}, std::max<uint64_t>(*file_size, *size)});
  }
  for (size_t i = 0; i < seed.bytes.size(); ++i) {
    const int high = hex_digit(digits[2 * i]);
    const int low = hex_digit(digits[2 * i + 1]);
    if (high < 0 || low < 0) return fail(KeyFileError{Kind::kNoDigits});
    seed.bytes[i] = high << 4 | low;
  }
  return Ed25519SigningKey::from_seed(seed.bytes);
}

void write_digits(const Seed& seed, SeedDigits& digits) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  for (size_t i = 0; i < seed.bytes.size(); ++i) {
    digits.bytes[2 * i] = kDigits[seed.bytes[i] >> 4];
    digits.bytes[2 * i + 1] = kDigits[seed.bytes[i] & 15];
  }
}

}  // namespace kelbrant::authz
