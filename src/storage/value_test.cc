#include "storage/value.h"

#include <limits>
#include <vector>

#include "base/testing/test.h"
#include "storage/ids.h"
#include "storage/ordval.h"
#include "storage/testing/samples.h"
#include "storage/values.h"

namespace kelbrant::storage {
namespace {

using namespace std::string_literals;
using Int = std::numeric_limits<int64_t>;
using Float = std::numeric_limits<double>;

TEST(Uuid16, OrdersAsItsBytesAndPrintsThem) {
  Uuid16 low_first = filled_uuid(0xff);
  low_first.bytes[0] = 0x7f;
  EXPECT_LT(numbered_uuid(255), numbered_uuid(256));
  EXPECT_LT(low_first, filled_uuid(0x80));
  EXPECT_EQ(numbered_uuid(0x11ff).debug_text(),
            "Uuid16([0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 17, 255])");
  EXPECT_EQ(Uuid16::from_bytes(Bytes(16, 7)), filled_uuid(7));
  EXPECT_FALSE(Uuid16::from_bytes(Bytes(15, 7)));
  EXPECT_FALSE(Uuid16::from_bytes(Bytes(17, 7)));
}

TEST(GroupDigest, IsTheFirstHalfOfThePlainHash) {
  EXPECT_EQ(to_hex(group_digest("").view()), "af1349b9f5f9a1a6a0404dea36dcc949");
}

TEST(AclTag, HasNineBytes) {
  EXPECT_EQ(AclTag::group_for("").to_bytes(), hex_bytes("00 cbf29ce484222325"));
  EXPECT_EQ(AclTag::from_bytes(hex_bytes("02 0000000000000102")).value(),
            (AclTag{AclTag::Kind::kPackScope, 0x102}));
  EXPECT_EQ(AclTag::from_bytes(hex_bytes("03 0000000000000001")).error().kind_byte, 3);
  EXPECT_EQ(AclTag::from_bytes(hex_bytes("ff 0000000000000001")).error().kind_byte, 255);
  EXPECT_FALSE(AclTag::from_bytes(Bytes(8, 0)));
  EXPECT_FALSE(AclTag::from_bytes(Bytes(10, 0)));
}

TEST(Value, EqualsOnlyWithinItsKind) {
  EXPECT_NE(Value(5), Value(5.0));
  EXPECT_NE(Value(5), Value(Timestamp{5}));
  EXPECT_NE(Value("a"), Value(true));
  EXPECT_EQ(Value(0.0), Value(-0.0));
  const Value nested_nan(Value::List{Value(Float::quiet_NaN())});
  EXPECT_NE(nested_nan, nested_nan);
  EXPECT_EQ(Value(Value::Map{{"a", Value(1)}, {"b", Value()}}),
            Value(Value::Map{{"b", Value()}, {"a", Value(1)}}));
}

TEST(Value, DebugText) {
  const Value value(Value::Map{
      {"b", Value(Value::List{Value(), Value(true), Value(-3), Value(1.0), Value("a\"\n")})},
      {"a", Value(Timestamp{12})}});
  EXPECT_EQ(value.debug_text(),
            R"(Map({"a": Timestamp(12), "b": List([Null, Bool(true), Int(-3), Float(1.0), )"
            R"(String("a\"\n")])}))");
}

TEST(Ordval, Bytes) {
  const std::vector<std::pair<Value, std::string_view>> cases = {
      {Value(), "00"},
      {Value(true), "01 01"},
      {Value(0), "02 8000000000000000"},
      {Value(-1), "02 7fffffffffffffff"},
      {Value(1.0), "03 bff0000000000000"},
      {Value(-1.0), "03 400fffffffffffff"},
      {Value(Timestamp{1}), "04 8000000000000001"},
      {Value(""), "05 0001"},
      {Value("a\0b"s), "05 61 00ff 62 0001"},
  };
  for (const auto& [value, bytes] : cases) {
    EXPECT_EQ(must(ordval::encode(value)), hex_bytes(bytes)) << value.debug_text();
  }
  EXPECT_EQ(error_text(ordval::encode(Value(Value::List{}))), "List");
  EXPECT_EQ(error_text(ordval::encode(Value(Value::Map{}))), "Map");
}

TEST(Ordval, SortsAsTheValuesAndNoneBeginsAnother) {
  std::vector<Value> ascending = {Value(), Value(false), Value(true)};
  for (const int64_t number : {Int::min(), -1L, 0L, 255L, 256L, Int::max()}) {
    ascending.emplace_back(number);
  }
  for (const double number : {-Float::quiet_NaN(), -Float::infinity(), -2.0, -1.0, -0.0, 0.0,
                              Float::denorm_min(), 1.5, Float::infinity(), Float::quiet_NaN()}) {
    ascending.emplace_back(number);
  }
  for (const int64_t us : {-1, 0, 1}) ascending.emplace_back(Timestamp{us});
  for (const auto& text : {""s, "a"s, "a\0"s, "a\0\1"s, "a\1"s, "ab"s, "b"s, "é"s}) {
    ascending.emplace_back(text);
  }

  for (size_t i = 1; i < ascending.size(); ++i) {
    const Bytes lower = must(ordval::encode(ascending[i - 1]));
    const Bytes higher = must(ordval::encode(ascending[i]));
    EXPECT_LT(lower, higher) << ascending[i].debug_text();
    EXPECT_FALSE(higher.starts_with(lower)) << ascending[i].debug_text();
  }
}

TEST(Values, Varints) {
  constexpr uint64_t kLargest = std::numeric_limits<uint64_t>::max();
  EXPECT_EQ(values::encode_varint(300), hex_bytes("ac02"));
  EXPECT_EQ(values::encode_varint(kLargest), hex_bytes("ffffffffffffffffff 01"));

  const std::vector<std::pair<std::string_view, std::optional<values::Varint>>> cases = {
      {"00", {{0, 1}}},
      {"ac02 ff", {{300, 2}}},
      {"ffffffffffffffffff 01", {{kLargest, 10}}},
      {"ffffffffffffffffff 03", {{kLargest, 10}}},
      {"ffffffffffffffffff 02 00", {{kLargest >> 1, 10}}},
      {"ffffffffffffffffff ff 00", {}},
      {"ac", {}},
      {"", {}},
  };
  for (const auto& [bytes, expected] : cases) {
    EXPECT_EQ(values::read_varint(hex_bytes(bytes)), expected) << bytes;
  }
}

TEST(Values, Corpus) {
  EXPECT_EQ(values::encode_corpus({300, 10}), hex_bytes("ac02 0a"));
  EXPECT_EQ(values::decode_corpus(hex_bytes("ac02 0a ff")), (values::Corpus{300, 10}));
  EXPECT_FALSE(values::decode_corpus(hex_bytes("05")));
}

}  // namespace
}  // namespace kelbrant::storage
