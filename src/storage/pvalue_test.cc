#include "storage/pvalue.h"

#include <bit>
#include <vector>

#include "base/testing/test.h"
#include "storage/testing/samples.h"
#include "wire/codec.h"

namespace kelbrant::storage {
namespace {

constexpr std::string_view kMissing = "PValue has no `kind` set";
constexpr std::string_view kTooDeep = "PValue nesting exceeds the maximum decode depth of 128";

pb::PValue list_of(std::vector<pb::PValue> items) {
  return pb::PValue::list_value({std::move(items)});
}

pb::PValue map_of(pb::PValue value) { return pb::PValue::map_value({{{"k", std::move(value)}}}); }

// Lists and maps in turn.
pb::PValue nested(int levels, pb::PValue value) {
  while (levels-- > 0) value = levels % 2 ? list_of({std::move(value)}) : map_of(std::move(value));
  return value;
}

TEST(PValue, EveryKindHasItsArmAndComesBack) {
  const std::vector<std::pair<Value, std::string_view>> cases = {
      {Value(), "08 01"},
      {Value(false), "10 00"},
      {Value(0), "18 00"},
      {Value(-0.0), "21 0000000000000080"},
      {Value("a"), "2a 01 61"},
      {Value(Timestamp{-1}), "30 ffffffffffffffffff01"},
      {Value(Value::List{Value(2), Value(1)}), "3a 08 0a02 1802 0a02 1801"},
      {Value(Value::Map{{"b", Value(1)}, {"a", Value(2)}}),
       "42 12 0a07 0a0161 1202 1802 0a07 0a0162 1202 1801"},
  };
  for (const auto& [value, bytes] : cases) {
    EXPECT_EQ(wire::encode(to_pvalue(value)), hex_bytes(bytes)) << value.debug_text();
    EXPECT_EQ(must(from_pvalue(to_pvalue(value))), value);
  }
  EXPECT_EQ(must(from_pvalue(pb::PValue::null_value(false))), Value());
}

TEST(PValue, KeepsTheBitsOfAFloat) {
  constexpr uint64_t kNanWithPayload = 0xfff8'0000'0000'1234;
  const Value back = must(from_pvalue(to_pvalue(Value(std::bit_cast<double>(kNanWithPayload)))));
  EXPECT_EQ(std::bit_cast<uint64_t>(*back.get_if<double>()), kNanWithPayload);
}

TEST(PValue, RefusesTheFirstMissingKindOrExcessOfNesting) {
  const pb::PValue number = pb::PValue::int_value(1);
  const std::vector<std::pair<pb::PValue, std::string_view>> cases = {
      {{}, kMissing},
      {list_of({number, {}}), kMissing},
      {map_of({}), kMissing},
      {nested(128, number), kNoError},
      {nested(128, {}), kMissing},
      {nested(128, list_of({})), kTooDeep},
      {nested(128, pb::PValue::map_value({})), kTooDeep},
      {list_of({{}, nested(200, number)}), kMissing},
      {list_of({nested(200, number), {}}), kTooDeep},
  };
  for (size_t i = 0; i < cases.size(); ++i) {
    EXPECT_EQ(error_text(from_pvalue(cases[i].first)), cases[i].second) << "case " << i;
  }
}

}  // namespace
}  // namespace kelbrant::storage
