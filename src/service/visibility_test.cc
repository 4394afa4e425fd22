// No method lets a caller reach beyond the groups of its capability.

#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>

#include "edge/testing/raw_http2.h"
#include "service/testing/test_node.h"
#include "storage/uuid.h"
#include "wire/descriptor_set.h"

namespace kelbrant::service {
namespace {

using Memory = pb::MemoryService;
using testing::ElementsAre;
using testing::IsEmpty;

class Visibility : public NodeTest {
 protected:
  // Both tenants have the same things, under the same names.
  void SetUp() override {
    for (const std::string group : {"g1", "g2"}) {
      must(
          node.call(Memory::kAddEpisode, {.group_id = group, .session_id = "s", .content = group}));
      must(node.call(Memory::kCreateSession, {group, "s"}));
      goals_[group] =
          must(node.call(Memory::kUpsertGoal, {group, "goal", group, "open"})).goal_uuid;
      trees_[group] =
          must(node.call(Memory::kUpsertTree, {group, "Plan", "tree", {{"child"}}})).uuid;
    }
  }

  // Everything that belongs to the second tenant.
  std::vector<std::string> state_of_g2() const {
    return must(node.cypher("MATCH (n) WHERE n.group_id = 'g2' RETURN n"));
  }

  std::map<std::string, Bytes> goals_;
  std::map<std::string, Bytes> trees_;
};

TEST_F(Visibility, ByName) {
  for (const Caller& caller : {Caller::reader("g1"), Caller::writer("g1")}) {
    const auto refusal = [&](auto method, const auto& request) {
      const std::string text = error_text(node.call(method, request, caller));
      return text.starts_with("PERMISSION_DENIED: ") &&
             text.ends_with(": the caller's capability does not cover this group");
    };
    EXPECT_TRUE(refusal(Memory::kAddEpisode, pb::AddEpisodeRequest{.group_id = "g2"}));
    EXPECT_TRUE(refusal(Memory::kGetSessionBuffer, pb::SessionBufferRequest{"g2", "s"}));
    EXPECT_TRUE(refusal(Memory::kGetMemoryContext, pb::MemoryContextRequest{"s", "g2"}));
    EXPECT_TRUE(refusal(Memory::kFeedback, pb::FeedbackRequest{{"g1", "g2"}}));
    EXPECT_TRUE(refusal(pb::QueryService::kSearch, pb::SearchRequest{{"g2"}}));
    EXPECT_TRUE(refusal(Memory::kCreateSession, pb::CreateSessionRequest{"g2", "t"}));
    EXPECT_TRUE(refusal(Memory::kCloseSession, pb::CloseSessionRequest{"g2", "s"}));
    EXPECT_TRUE(refusal(Memory::kUpsertTree, pb::UpsertTreeRequest{.group_id = "g2"}));
    EXPECT_TRUE(refusal(Memory::kAddChild, pb::AddChildRequest{"g2", trees_["g2"], "x"}));
    EXPECT_TRUE(refusal(Memory::kGetTree, pb::GetTreeRequest{"g2", trees_["g2"]}));
    EXPECT_TRUE(refusal(Memory::kUpsertGoal, pb::UpsertGoalRequest{"g2", "goal"}));
    EXPECT_TRUE(
        refusal(Memory::kUpdateGoalStatus, pb::UpdateGoalStatusRequest{"g2", goals_["g2"], "x"}));
    EXPECT_THAT(must(node.call(Memory::kListGoals, {"g2"}, caller)).goals, IsEmpty());
  }
  EXPECT_EQ(must(node.call(Memory::kListGoals, {"g1"}, Caller::reader("g1"))).goals.size(), 1);
  must(node.call(Memory::kGetSessionBuffer, {"g1", "s"}, Caller::reader("g1")));
  must(node.call(Memory::kAddEpisode, {.group_id = "g1"}, Caller::writer("g1")));
}

// Calls every method that names a group, also those that are added after this was written.
TEST_F(Visibility, WhateverTheMethod) {
  google::protobuf::FileDescriptorSet files;
  ASSERT_TRUE(files.ParseFromString(std::string(wire::descriptor_set())));
  google::protobuf::DescriptorPool pool;
  for (const auto& file : files.file()) ASSERT_NE(pool.BuildFile(file), nullptr);
  google::protobuf::DynamicMessageFactory messages;

  // Every field has something in it, so that no method ends at what it misses.
  const auto fill = [](google::protobuf::Message& request) {
    using Type = google::protobuf::FieldDescriptor::Type;
    const auto* fields = request.GetReflection();
    bool names_group = false;
    for (int i = 0; i < request.GetDescriptor()->field_count(); ++i) {
      const auto* field = request.GetDescriptor()->field(i);
      const bool is_group = field->name() == "group_id" || field->name() == "group_ids";
      names_group |= is_group;
      if (field->type() != Type::TYPE_STRING && field->type() != Type::TYPE_BYTES) continue;
      const std::string value =
          is_group ? "g2" : std::string(field->type() == Type::TYPE_BYTES ? 16 : 1, 'x');
      if (field->is_repeated()) {
        fields->AddString(&request, field, value);
      } else {
        fields->SetString(&request, field, value);
      }
    }
    return names_group;
  };

  const auto before = state_of_g2();
  edge::RawHttp2 client(node.address());
  int asked = 0;
  for (const std::string name : {"MemoryService", "QueryService"}) {
    const auto* service = pool.FindServiceByName("kelbrant.v1." + name);
    for (int i = 0; i < service->method_count(); ++i) {
      const auto* method = service->method(i);
      const std::unique_ptr<google::protobuf::Message> request(
          messages.GetPrototype(method->input_type())->New());
      if (!fill(*request)) continue;
      for (const Caller& caller : {Caller::reader("g1"), Caller::writer("g1")}) {
        const auto answer = client.call("/" + service->full_name() + "/" + method->name(),
                                        edge::framed(request->SerializeAsString()),
                                        {{caller.header.first, caller.header.second}});
        // Nothing but an empty list may look like success.
        EXPECT_TRUE(answer.status() != "0" || answer.body == edge::framed("")) << method->name();
        ++asked;
      }
    }
  }
  EXPECT_GE(asked, 30);
  EXPECT_EQ(state_of_g2(), before);
}

TEST_F(Visibility, ByUuid) {
  const auto before = state_of_g2();
  const Caller writer = Caller::writer("g1");
  EXPECT_EQ(error_text(node.call(Memory::kUpdateGoalStatus, {"g1", goals_["g2"], "x"}, writer)),
            "NOT_FOUND: UpdateGoalStatus: no goal exists with that uuid");
  EXPECT_EQ(error_text(node.call(Memory::kAddChild, {"g1", trees_["g2"], "x"}, writer)),
            "NOT_FOUND: tree parent node does not exist");
  EXPECT_EQ(error_text(node.call(Memory::kUpsertTree, {.group_id = "g1", .root_uuid = trees_["g2"]},
                                 writer)),
            "NOT_FOUND: tree root node does not exist");
  EXPECT_EQ(error_text(node.call(Memory::kGetTree, {"g1", trees_["g2"]}, Caller::reader("g1"))),
            "NOT_FOUND: GetTree: the root node does not exist");
  EXPECT_EQ(state_of_g2(), before);
}

TEST_F(Visibility, InATreeOfSeveralGroups) {
  must(node.call(Memory::kAddChild, {"g2", trees_["g1"], "secret"}));
  const pb::GetTreeRequest whole{"g1", trees_["g1"]};
  EXPECT_EQ(must(node.call(Memory::kGetTree, whole)).children.size(), 2);
  EXPECT_EQ(must(node.call(Memory::kGetTree, whole, Caller::reader("g1"))).children.size(), 1);
  // Whether the name is taken is nobody else's business either.
  must(node.call(Memory::kAddChild, {"g1", trees_["g1"], "secret"}, Caller::writer("g1")));
}

TEST_F(Visibility, ByCypher) {
  const auto before = state_of_g2();
  for (const std::string& group :
       must(node.cypher("MATCH (n) RETURN n.group_id", {}, Caller::reader("g1")))) {
    EXPECT_EQ(group, "String(\"g1\")");
  }
  EXPECT_THAT(must(node.cypher("MATCH (n {group_id: 'g2'}) RETURN n.name", {{"group_id", "g2"}},
                               Caller::reader("g1"))),
              IsEmpty());

  const Caller writer = Caller::writer("g1");
  must(node.cypher("MATCH (n) SET n.touched = true", {}, writer));
  must(node.cypher("MATCH (n {group_id: 'g2'}) DETACH DELETE n", {}, writer));
  const std::string goal = storage::uuid_text(*storage::Uuid16::from_bytes(goals_["g2"]));
  EXPECT_EQ(error_text(node.cypher("CREATE (n:Goal {uuid: $uuid, group_id: 'g1'})",
                                   {{"uuid", goal}}, writer)),
            "PERMISSION_DENIED: record is outside the caller's scope");
  EXPECT_EQ(state_of_g2(), before);
}

// Vectors are kept by uuid, whether it is that of a node or of a relationship.
TEST_F(Visibility, ByTheUuidOfARelationship) {
  const std::string fact = "00000000-0000-4000-8000-000000000001";
  must(
      node.cypher("MATCH (a:Goal {group_id: 'g2'}), (b:Plan {group_id: 'g2', name: 'tree'}) "
                  "MERGE (a)-[r:R {uuid: $fact, group_id: 'g2'}]->(b) "
                  "CALL db.create.setRelationshipVectorProperty(r, 'fact_embedding', [3])",
                  {{"fact", fact}}));
  const Caller writer = Caller::writer("g1");
  for (const std::string script :
       {"CREATE (n {uuid: $fact, group_id: 'g1'}) RETURN n.fact_embedding",
        "MERGE (n {uuid: $fact, group_id: 'g1'}) RETURN n.fact_embedding"}) {
    EXPECT_EQ(error_text(node.cypher(script, {{"fact", fact}}, writer)),
              "PERMISSION_DENIED: record is outside the caller's scope");
  }
  const Bytes uuid = storage::parse_uuid(fact)->to_bytes();
  EXPECT_EQ(
      error_text(node.call(Memory::kUpsertTree, {.group_id = "g1", .root_uuid = uuid}, writer)),
      "NOT_FOUND: tree root node does not exist");
}

// A repeated request changes nothing, but nobody can repeat that of somebody else in advance.
TEST_F(Visibility, ByRequestId) {
  const auto create = [&](std::string group, std::string claimed, std::string uuid_end) {
    pb::CypherRequest request{
        .query = "CREATE (n:Mark {uuid: '00000000-0000-4000-8000-00000000000" + uuid_end +
                 "', group_id: '" + group + "'})",
        .params = pb::google::Struct(),
        .request_id = "1"};
    if (!claimed.empty()) {
      request.params->fields["group_id"] = pb::google::Value::string_value(claimed);
    }
    must(node.call(pb::QueryService::kExecuteCypher, request, Caller::writer(group)));
    return must(node.cypher("MATCH (n:Mark) RETURN n.uuid")).size();
  };
  EXPECT_EQ(create("g1", "g2", "1"), 1);
  EXPECT_EQ(create("g2", "g2", "2"), 2);
  EXPECT_EQ(create("g1", "", "3"), 3);
  EXPECT_EQ(create("g2", "", "4"), 4);
  EXPECT_EQ(create("g2", "", "4"), 4);
}

// Everything that a script can reach from the nodes of one group.
TEST_F(Visibility, ThroughRelationships) {
  const std::map<std::string, std::string> uuids = {
      {"in", "00000000-0000-4000-8000-000000000011"},
      {"out", "00000000-0000-4000-8000-000000000012"},
      {"on", "00000000-0000-4000-8000-000000000013"},
      {"own", "00000000-0000-4000-8000-000000000014"}};
  // g1 - g2 - g1, and a relationship of g2 between two nodes of g1.
  must(
      node.cypher("MATCH (a:Goal {group_id: 'g1'}), (b:Goal {group_id: 'g2'}), "
                  "(c:Plan {group_id: 'g1', name: 'tree'}) "
                  "MERGE (a)-[:R {uuid: $in, group_id: 'g1'}]->(b) "
                  "MERGE (b)-[:R {uuid: $out, group_id: 'g1'}]->(c) "
                  "MERGE (a)-[:R {uuid: $on, group_id: 'g2'}]->(c)",
                  uuids));
  const auto before = state_of_g2();
  const Caller reader = Caller::reader("g1");
  for (const std::string script :
       {"MATCH (a:Goal)-[r:R]-(b) RETURN b", "MATCH (a:Goal)-[r:R*]-(b) RETURN b",
        "MATCH p = (a:Goal)-[:R*1..3]->(b) RETURN p", "MATCH (a)-[r {uuid: $on}]->(b) RETURN r"}) {
    EXPECT_THAT(must(node.cypher(script, uuids, reader)), IsEmpty()) << script;
  }
  for (const std::string script : {"MATCH (a:Goal) OPTIONAL MATCH (a)-[r:R]-(b) RETURN b",
                                   "MATCH (a)-[r {uuid: $in}]->(b) RETURN endNode(r)"}) {
    EXPECT_THAT(must(node.cypher(script, uuids, reader)), ElementsAre("Null")) << script;
  }

  const Caller writer = Caller::writer("g1");
  for (const std::string script :
       {"MATCH (a:Goal) DETACH DELETE a", "MATCH (a:Goal) SET a.group_id = 'g2'",
        "MATCH (a:Goal) SET a = {uuid: a.uuid, group_id: 'g2'}",
        "MATCH (a:Goal), (b:Plan {name: 'tree'}) MERGE (a)-[:R {uuid: $on, group_id: 'g1'}]->(b)",
        "MATCH (a:Goal) CALL (a) { DETACH DELETE a } IN TRANSACTIONS OF 1 ROWS",
        "MATCH (a:Goal), (b:Plan {name: 'tree'}) MERGE (a)-[:R {uuid: $own}]->(b)"}) {
    EXPECT_EQ(error_text(node.cypher(script, uuids, writer)),
              "PERMISSION_DENIED: record is outside the caller's scope")
        << script;
  }
  EXPECT_EQ(state_of_g2(), before);
}

TEST_F(Visibility, ByWords) {
  must(node.cypher("MATCH (n:Goal) SET n:Entity, n.name = 'secret ' + n.group_id"));
  EXPECT_THAT(must(node.cypher("CALL db.index.fulltext.queryNodes('node_name_and_summary', "
                               "'secret', {limit: 9}) YIELD node AS n RETURN n.name",
                               {}, Caller::reader("g1"))),
              ElementsAre("String(\"secret g1\")"));
}

}  // namespace
}  // namespace kelbrant::service
