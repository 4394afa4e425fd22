#include "graph/episode.h"
#include "graph/learning/access.h"
#include "service/testing/test_node.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"

namespace kelbrant::service {
namespace {

using Memory = pb::MemoryService;
using storage::numbered_uuid;
using testing::ElementsAre;
using testing::IsEmpty;

class Contexts : public NodeTest {
 protected:
  void say(std::string text) {
    must(node.call(Memory::kAddEpisode,
                   {.group_id = "g1", .session_id = "s", .content = std::move(text)}));
  }

  // The last bytes of the uuids: the numbers of elements, or of turns.
  std::vector<uint64_t> left_off(const pb::WhereLeftOffRequest& request,
                                 const Caller& caller = {}) {
    std::vector<uint64_t> numbers;
    for (const auto& element : must(node.call(Memory::kWhereLeftOff, request, caller)).elements) {
      numbers.push_back(load_be<uint64_t>(&element.uuid[8]));
    }
    return numbers;
  }
};

TEST_F(Contexts, HoldWhatIsInMindAndABriefOfIt) {
  say("Alice moved to Paris. She likes tea!");
  say("It rains in London.");
  pb::MemoryContextRequest request{.session_id = "s", .group_id = "g1"};
  const auto plain = must(node.call(Memory::kGetMemoryContext, request));
  ASSERT_EQ(plain.items.size(), 2);
  ASSERT_EQ(plain.manifest->entries.size(), 2);
  EXPECT_EQ(plain.items[0].seq, 1);
  const auto session = graph::session_uuid_from_id("g1", "s");
  Bytes id(session.view().substr(0, 8));
  append_be(id, uint64_t{1});
  EXPECT_EQ(plain.manifest->entries[0].uuid, id);
  EXPECT_EQ(plain.brief, "");

  const auto brief = [&](pb::BriefMode mode, std::string focus) {
    request.brief_mode = mode;
    request.focus_query = std::move(focus);
    return must(node.call(Memory::kGetMemoryContext, request)).brief;
  };
  EXPECT_EQ(brief(pb::BriefMode::kAuto, "Where did Alice move"), "Alice moved to Paris.");
  EXPECT_EQ(brief(pb::BriefMode::kLlm, ""), "");
  // What was just asked is no part of its brief.
  say("Thanks. Where did Alice move?");
  EXPECT_EQ(brief(pb::BriefMode::kAuto, "Where did Alice move"), "Alice moved to Paris.");
  EXPECT_EQ(brief(pb::BriefMode::kLlm, ""), "Alice moved to Paris.");
  say("To the Rue Morgue. It is quiet there.");
  say("Did she move by train?");
  EXPECT_EQ(brief(pb::BriefMode::kAuto, "Where did Alice move?"),
            "To the Rue Morgue. Alice moved to Paris.");
  request.session_id = "another";
  EXPECT_EQ(brief(pb::BriefMode::kExtractive, "Alice"), "");
}

TEST_F(Contexts, AnAgentGoesOnWhereItLeftOff) {
  for (const char* text : {"one", "two", "three"}) say(text);
  for (const uint64_t i : {1, 2, 3}) {
    must(node.cypher("CREATE (:Entity {uuid: $u, group_id: $g, name: 'x'})",
                     {{"u", storage::uuid_text(numbered_uuid(i))}, {"g", i == 3 ? "g2" : "g1"}}));
  }
  const pb::WhereLeftOffRequest request{.group_id = "g1", .session_id = "s", .limit = 2};
  EXPECT_THAT(left_off(request), ElementsAre(2, 1));
  EXPECT_THAT(left_off({.group_id = "g1"}), IsEmpty());
  EXPECT_THAT(left_off(request, Caller::reader("g2")), IsEmpty());

  const graph::ElementAccess accesses[] = {{numbered_uuid(1), 1, 10},
                                           {numbered_uuid(2), 1, 10},
                                           {numbered_uuid(3), 1, 30},
                                           {numbered_uuid(4), 1, 40}};  // the last is not there
  must(graph::flush_accesses(node.engine().store(), node.engine().shard(), accesses));
  EXPECT_THAT(left_off(request), ElementsAre(1, 2));
  EXPECT_THAT(left_off({}), ElementsAre(3, 1, 2));
  EXPECT_THAT(left_off(request, Caller::reader("g2")), ElementsAre(3));

  // A duplicate, and a fact that has ended.
  must(
      node.cypher("MATCH (a {uuid: $a}), (b {uuid: $b}) SET a.superseded_by = $b "
                  "MERGE (a)-[:RELATES_TO {uuid: $c, group_id: 'g1', invalid_at: 1}]->(b)",
                  {{"a", storage::uuid_text(numbered_uuid(1))},
                   {"b", storage::uuid_text(numbered_uuid(2))},
                   {"c", storage::uuid_text(numbered_uuid(4))}}));
  must(graph::flush_accesses(node.engine().store(), node.engine().shard(), accesses));
  EXPECT_THAT(left_off(request), ElementsAre(2));
}

}  // namespace
}  // namespace kelbrant::service
