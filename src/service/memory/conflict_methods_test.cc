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
  const auto put = [&](uint64_t number, const char* properties) {
    must(node.cypher(std::string("CREATE (:Conflict {uuid: $u, ") + properties + "})",
                     {{"u", storage::uuid_text(numbered_uuid(number))}}));
  };
  put(2, "group_id: 'g', disputed_facts: ['a', 7, 'b']");
  put(1, "group_id: 'g'");
  put(3, "group_id: 'h', disputed_facts: ['c']");
  const std::vector<pb::ConflictInfo> expected = {{numbered_uuid(1).to_bytes(), {}},
                                                  {numbered_uuid(2).to_bytes(), {"a", "b"}}};
  EXPECT_EQ(list("g"), expected);
  EXPECT_EQ(list("g", Caller::reader("g")), expected);
  EXPECT_TRUE(list("g", Caller::reader("h")).empty());
}

}  // namespace
}  // namespace kelbrant::service
