#include <cmath>
#include <map>

#include "base/random.h"
#include "base/testing/test.h"
#include "wire/map.h"
#include "wire/pb/records.h"

namespace kelbrant::wire {
namespace {

using pb::PValue;

TEST(Map, BehavesLikeTheStandardOne) {
  Random random(test_seed());
  Map<std::string, int> map;
  std::map<std::string, int> model;
  for (int step = 0; step < 2000; ++step) {
    const std::string key(random.below(3), static_cast<char>(random.below(8) * 32));
    switch (random.below(4)) {
      case 0:
        ASSERT_EQ(++map[key], ++model[key]);
        break;
      case 1:
        ASSERT_EQ(map.emplace(key, step).second, model.emplace(key, step).second);
        break;
      case 2:
        ASSERT_EQ(map.insert_or_assign(key, step).second, model.insert_or_assign(key, step).second);
        break;
      default:
        ASSERT_EQ(map.erase(key), model.erase(key));
    }
    ASSERT_EQ(map.contains(key), model.contains(key));
    ASSERT_EQ(map.get(key) ? map.at(key) : -1, model.contains(key) ? model.at(key) : -1);
    using Entries = std::vector<std::pair<std::string, int>>;
    ASSERT_EQ(Entries(map.begin(), map.end()), Entries(model.begin(), model.end()));
  }
}

// One value of each way in which an arm is stored; no two are equal.
std::vector<PValue> samples() {
  return {{},
          PValue::null_value(true),
          PValue::null_value(false),
          PValue::bool_value(true),
          PValue::int_value(1),
          PValue::timestamp_us(1),
          PValue::float_value(1),
          PValue::string_value("short"),
          PValue::string_value(std::string(100, 'x')),
          PValue::list_value({}),
          PValue::list_value({{PValue::int_value(1)}}),
          PValue::map_value({})};
}

TEST(Oneof, IsCopiedMovedAndComparedByArmAndValue) {
  const std::vector<PValue> values = samples();
  for (const PValue& from : values) {
    for (const PValue& to : values) {
      EXPECT_EQ(from == to, &from == &to) << from << to;
      PValue copied = to;
      copied = from;
      EXPECT_EQ(copied, from);
      PValue moved = to;
      moved = std::move(copied);
      EXPECT_EQ(moved, from);
    }
  }
  EXPECT_EQ(PValue::float_value(0.0), PValue::float_value(-0.0));
  EXPECT_NE(PValue::float_value(NAN), PValue::float_value(NAN));
}

TEST(Oneof, GivesOnlyTheArmItHolds) {
  PValue value = PValue::int_value(5);
  EXPECT_EQ(value.kind.arm(), PValue::Kind::kIntValue);
  EXPECT_EQ(value.kind.timestamp_us(), nullptr);
  EXPECT_EQ(value.kind.mutable_int_value(), 5);
  EXPECT_EQ(value.kind.mutable_timestamp_us(), 0);
  EXPECT_EQ(value.kind.int_value(), nullptr);
  value.kind.clear();
  EXPECT_EQ(value.kind.arm(), PValue::Kind::kNone);
}

TEST(Oneof, CanBeAssignedAPartOfItself) {
  const PValue inner = PValue::string_value(std::string(100, 'x'));
  PValue value = PValue::list_value({{PValue::list_value({{PValue::list_value({{inner}})}})}});
  value = value.kind.list_value()->items[0];
  value = std::move(value.kind.list_value()->items[0]);
  value.kind.set_string_value(*value.kind.list_value()->items[0].kind.string_value());
  EXPECT_EQ(value, inner);
}

}  // namespace
}  // namespace kelbrant::wire
