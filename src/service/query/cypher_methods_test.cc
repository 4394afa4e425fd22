#include "service/testing/test_node.h"

namespace kelbrant::service {
namespace {

using testing::ElementsAre;

class CypherMethods : public NodeTest {
 protected:
  wire::CallResult<pb::CypherResponse> execute(pb::CypherRequest request) const {
    return node.call(pb::QueryService::kExecuteCypher, request);
  }
};

TEST_F(CypherMethods, WholeNumbersBecomeIntegers) {
  constexpr std::string_view kUuid = "00000000-0000-0000-0000-000000000001";
  using pb::google::Value;
  const pb::google::Struct params{
      {{"uuid", Value::string_value(std::string(kUuid))},
       {"values", Value::list_value({{Value::number_value(3.0), Value::number_value(3.5)}})}}};
  const auto created =
      must(execute({.query = "CREATE (n:Entity {uuid: $uuid, name: 'a', values: $values}) RETURN n",
                    .params = params}));
  ASSERT_TRUE(created.summary);
  EXPECT_THAT(created.summary->created_uuids, ElementsAre(kUuid));
  EXPECT_EQ(created.summary->batches_applied, 1);

  const auto read =
      must(execute({.query = "MATCH (n {uuid: $uuid}) RETURN n.values AS v, n", .params = params}));
  EXPECT_THAT(read.columns, ElementsAre("v", "n"));
  EXPECT_FALSE(read.summary);
  const pb::PList list{{pb::PValue::int_value(3), pb::PValue::float_value(3.5)}};
  ASSERT_EQ(read.rows.size(), 1);
  EXPECT_EQ(read.rows[0].values[0], pb::PValue::list_value(list));
  EXPECT_EQ(read.rows[0].values[1].kind.map_value()->entries.at("values"),
            pb::PValue::list_value(list));
}

TEST_F(CypherMethods, ATurnLeadsToTheNextOfItsSession) {
  const auto say = [&](std::string session, std::string text) {
    return must(node.call(pb::MemoryService::kAddEpisode, {.group_id = "g1",
                                                           .session_id = std::move(session),
                                                           .content = std::move(text)}))
        .episode_uuid;
  };
  const auto learn = [&](const std::string& uuid, const std::string& text) {
    must(node.cypher("CREATE (:Episodic {uuid: $uuid, group_id: 'g1', content: $text})",
                     {{"uuid", uuid}, {"text", text}}));
  };
  const std::string asked = say("s", "Which wine?");
  say("another", "Hello.");
  const std::string answered = say("s", "A Riesling.");
  const auto next = [&](const std::string& uuid) {
    return must(
        node.cypher("MATCH (turn {uuid: $uuid}) RETURN nextTurn(turn).content", {{"uuid", uuid}}));
  };
  learn(asked, "Which wine?");
  EXPECT_THAT(next(asked), ElementsAre("Null"));  // nobody has read the answer yet
  learn(answered, "A Riesling.");
  EXPECT_THAT(next(asked), ElementsAre("String(\"A Riesling.\")"));
  EXPECT_THAT(next(answered), ElementsAre("Null"));
  must(node.call(pb::MemoryService::kAddEpisode, {.group_id = "g1",
                                                  .session_id = "s",
                                                  .content = "Thanks.",
                                                  .attached_reviews = {{.content = "Short."}}}));
  EXPECT_THAT(
      must(node.cypher("MATCH (turn {uuid: $uuid}) RETURN nextTurn(turn)", {{"uuid", answered}})),
      ElementsAre("Null"));
}

TEST_F(CypherMethods, ErrorsSayWhoseFaultTheyAre) {
  must(
      node.cypher("CREATE (a:Entity {uuid: '00000000-0000-0000-0000-00000000000a'})"
                  "-[r:RELATES_TO {uuid: '00000000-0000-0000-0000-00000000000b'}]->"
                  "(b:Entity {uuid: '00000000-0000-0000-0000-00000000000c'})"));
  for (const auto& [script, error] : std::map<std::string, std::string>{
           {"MATCH (n) RETURN n;\nRETURN 'é' AS a b",
            "INVALID_ARGUMENT: line 2, col 17: unexpected trailing tokens after statement"},
           {"MATCH (n {uuid: '00000000-0000-0000-0000-00000000000a'}) DELETE n",
            "FAILED_PRECONDITION: cannot delete node with existing relationships (use DETACH "
            "DELETE)"},
           {"MATCH (n) RETURN 1/0", "INTERNAL: type error: division by zero"}}) {
    EXPECT_EQ(error_text(node.cypher(script)), error) << script;
  }
}

TEST_F(CypherMethods, ARequestIdBelongsToItsGroup) {
  const auto create = [&](const std::string& group, const std::string& name) {
    const std::string uuid = "00000000-0000-0000-0000-0000000000" + name;
    const pb::google::Struct params{{{"group_id", pb::google::Value::string_value(group)},
                                     {"uuid", pb::google::Value::string_value(uuid)}}};
    return execute({.query = "CREATE (n:Entity {uuid: $uuid, group_id: $group_id})",
                    .params = params,
                    .request_id = "1"});
  };
  const auto groups = [&] { return must(node.cypher("MATCH (n) RETURN n.group_id")); };
  must(create("g1", "01"));
  must(create("g2", "02"));
  EXPECT_THAT(groups(), ElementsAre("String(\"g1\")", "String(\"g2\")"));
  must(create("g1", "01"));
  EXPECT_EQ(error_text(create("g1", "03")).substr(0, 20), "FAILED_PRECONDITION:");
  EXPECT_EQ(groups().size(), 2);
}

TEST_F(CypherMethods, ARepeatedRequestIsAnsweredLikeTheFirst) {
  must(node.cypher("CREATE (n:Entity {uuid: '00000000-0000-0000-0000-00000000000a', c: 0})"));
  const pb::CypherRequest count{.query = "MATCH (n) SET n.c = n.c + 1 RETURN n.c, n",
                                .request_id = "count"};
  const pb::CypherResponse first = must(execute(count));
  EXPECT_EQ(first.rows.at(0).values.at(0), pb::PValue::int_value(1));
  EXPECT_EQ(must(execute(count)), first);
  EXPECT_THAT(must(node.cypher("MATCH (n) RETURN n.c")), ElementsAre("Int(1)"));

  EXPECT_THAT(
      error_text(execute({.query = "MATCH (n) DELETE n", .request_id = "count"})),
      testing::StartsWith("FAILED_PRECONDITION: this request_id belongs to another script"));
  const pb::CypherRequest lengthen{
      .query = "MATCH (n) SET n.text = '" + std::string(20'000, 'x') + "' RETURN n.text",
      .request_id = "long"};
  const pb::CypherRequest whole{.query = "MATCH (n) SET n.c = 5 RETURN n", .request_id = "whole"};
  for (const pb::CypherRequest& request : {lengthen, whole}) {
    must(execute(request));
    EXPECT_THAT(error_text(execute(request)), testing::StartsWith("ALREADY_EXISTS: "));
  }
}

}  // namespace
}  // namespace kelbrant::service
