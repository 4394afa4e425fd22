#include "base/varint.h"

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Varint, EncodesAndDecodes) {
  const std::pair<uint64_t, std::string_view> cases[] = {
      {0, "00"},
      {127, "7f"},
      {128, "80 01"},
      {300, "ac 02"},
      {uint64_t{1} << 35, "80 80 80 80 80 01"},
      {INT64_MAX, "ff ff ff ff ff ff ff ff 7f"},
      {UINT64_MAX, "ff ff ff ff ff ff ff ff ff 01"},
  };
  for (const auto& [value, digits] : cases) {
    Bytes bytes;
    append_varint(bytes, value);
    EXPECT_EQ(bytes, hex_bytes(digits));
    EXPECT_EQ(varint_size(value), bytes.size());

    const char* const end = bytes.data() + bytes.size();
    uint64_t read = 1;
    EXPECT_EQ(load_varint(bytes.data(), end, read), end);
    EXPECT_EQ(read, value);
    EXPECT_EQ(load_varint(bytes.data(), end - 1, read), nullptr) << "cut off: " << digits;
  }
}

TEST(Varint, RefusesMoreThan64Bits) {
  for (const char* digits : {"ff ff ff ff ff ff ff ff ff 02", "80 80 80 80 80 80 80 80 80 80 00"}) {
    const Bytes bytes = hex_bytes(digits);
    uint64_t read = 0;
    EXPECT_EQ(load_varint(bytes.data(), bytes.data() + bytes.size(), read), nullptr) << digits;
  }
}

}  // namespace
}  // namespace kelbrant
