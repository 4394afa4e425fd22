#include "service/testing/test_node.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"

namespace kelbrant::service {
namespace {

using storage::numbered_uuid;

TEST_F(NodeTest, ListsTheContradictionsOfAGroup) {
  const auto list = [&](const std::string& group, const Caller& caller = {}) {
    return must(node.call(pb::MemoryService::kListConflicts, {group}, caller)).conflicts;
  };
  EXPECT_TRUE(list("g").empty());
  const auto uuid = [](uint64_t number) { return storage::uuid_text(numbered_uuid(number)); };
  const std::string a = uuid(11);
  const std::string b = uuid(12);
  for (const uint64_t i : {7, 8}) {
    must(node.cypher("CREATE (:Entity {uuid: $u, group_id: 'g', name: 'x'})", {{"u", uuid(i)}}));
  }
  for (const std::string& fact : {a, b}) {
    must(
        node.cypher("MATCH (x {uuid: $x}), (y {uuid: $y}) MERGE (x)-[:RELATES_TO {uuid: $u, "
                    "group_id: 'g'}]->(y)",
                    {{"x", uuid(7)}, {"y", uuid(8)}, {"u", fact}}));
  }
  const auto put = [&](uint64_t number, const std::string& facts) {
    must(node.cypher("CREATE (:Conflict {uuid: $u, group_id: 'g', disputed_facts: " + facts + "})",
                     {{"u", uuid(number)}, {"a", a}, {"b", b}}));
  };
  put(1, "[$a, 7, 'x', $b]");
  put(2, "[$a, $u]");
  const std::vector<pb::ConflictInfo> expected = {{numbered_uuid(1).to_bytes(), {a, b}}};
  EXPECT_EQ(list("g"), expected);
  EXPECT_EQ(list("g", Caller::reader("g")), expected);
  EXPECT_TRUE(list("g", Caller::reader("h")).empty());

  must(node.cypher("MATCH ()-[fact {uuid: $b}]->() DELETE fact", {{"b", b}}));
  EXPECT_TRUE(list("g").empty());
}

}  // namespace
}  // namespace kelbrant::service
