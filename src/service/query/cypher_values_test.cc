#include "service/query/cypher_values.h"

#include <limits>

#include "base/testing/test.h"
#include "storage/pvalue.h"
#include "storage/testing/samples.h"

namespace kelbrant::service {
namespace {

using exec::RuntimeValue;
using pb::google::Struct;
using storage::numbered_uuid;
using GoogleValue = pb::google::Value;

std::string shown(const RuntimeValue& value) {
  return must(storage::from_pvalue(runtime_value_to_pvalue(value))).debug_text();
}

TEST(CypherValues, NumbersThatFitBecomeIntegers) {
  const auto convert = [](double number) {
    return struct_to_params({{{"n", GoogleValue::number_value(number)}}}).at("n").debug_text();
  };
  EXPECT_EQ(convert(3), "Int(3)");
  EXPECT_EQ(convert(3.5), "Float(3.5)");
  EXPECT_EQ(convert(1e300), "Float(1e300)");
  EXPECT_EQ(convert(0x1p63), "Int(9223372036854775807)");
  EXPECT_EQ(convert(-0x1p63), "Int(-9223372036854775808)");
  EXPECT_EQ(convert(std::numeric_limits<double>::infinity()), "Float(inf)");
  EXPECT_EQ(struct_to_params({{{"n", GoogleValue()}}}).at("n").debug_text(), "Null");
}

TEST(CypherValues, ElementsShowTheirFieldsAndProperties) {
  const auto node = [](uint64_t number) {
    return std::make_shared<exec::Node>(exec::Node{
        numbered_uuid(number),
        {.name = "field",
         .attributes = {{"name", pb::PValue::string_value("property")}, {"x", pb::PValue()}}}});
  };
  const std::string text = shown(RuntimeValue(exec::NodeRef(node(1))));
  EXPECT_THAT(text, testing::HasSubstr("\"name\": String(\"property\")"));
  EXPECT_THAT(text, testing::HasSubstr("\"x\": Null"));
  EXPECT_THAT(text, testing::HasSubstr("\"created_at_us\": Timestamp(0)"));

  const exec::EdgeRef edge = std::make_shared<exec::Edge>(
      exec::Edge{numbered_uuid(9),
                 {.src = Bytes(15, 'x'), .dst = numbered_uuid(2).to_bytes(), .t_valid_us = 4}});
  const std::string relation = shown(RuntimeValue(edge));
  EXPECT_THAT(relation, testing::HasSubstr("\"src\": String(\"<invalid-uuid>\")"));
  EXPECT_THAT(relation, testing::HasSubstr("\"t_valid_us\": Timestamp(4)"));
  EXPECT_THAT(relation, testing::Not(testing::HasSubstr("t_invalid_us")));

  const RuntimeValue path(exec::Path(node(1)).extended(edge, node(2)));
  const pb::PValue steps = runtime_value_to_pvalue(path);
  ASSERT_EQ(steps.kind.list_value()->items.size(), 3);
  EXPECT_TRUE(steps.kind.list_value()->items[1].kind.map_value()->entries.contains("fact"));
}

TEST(CypherValues, ParametersAreShownInBrief) {
  const std::vector<GoogleValue> ten(10, GoogleValue::number_value(1.5));
  const Struct params{{{"a", GoogleValue::list_value({ten})},
                       {"b", GoogleValue::string_value(std::string(48, 'x') + "äöü")},
                       {"c", GoogleValue::struct_value({{{"d", GoogleValue::bool_value(true)}}})}}};
  EXPECT_EQ(render_params(params, kSummaryLimits),
            "{a=[1.5, 1.5, 1.5, 1.5, 1.5, 1.5, …(+4 more)], b=\"" + std::string(48, 'x') +
                "…(+3)\", c={d=true}}");
  EXPECT_EQ(render_params({}, kSummaryLimits), "{}");
  EXPECT_EQ(render_params(params, {48, 6, 5}), "{a=[1…[truncated]");
}

}  // namespace
}  // namespace kelbrant::service
