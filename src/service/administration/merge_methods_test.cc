#include "base/text/hex.h"
#include "graph/builtins/names.h"
#include "graph/builtins/vector_kinds.h"
#include "graph/identity.h"
#include "graph/records.h"
#include "service/testing/test_node.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"
#include "wire/pb/admin.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {
namespace {

using storage::numbered_uuid;
using storage::uuid_text;
using testing::ElementsAre;
using testing::HasSubstr;

class MergeMethodsTest : public NodeTest {
 protected:
  MergeMethodsTest() {
    must(
        node.cypher("CREATE (:Entity {uuid: $ada, group_id: 'g', name: 'Ada'}), "
                    "(:Entity {uuid: $other, group_id: 'h', name: 'Ada'}), "
                    "(:Entity {uuid: $lovelace, group_id: 'g', name: 'Lovelace'})"
                    "-[:KNOWS {uuid: $knows, group_id: 'g'}]->(:Entity {uuid: $bob, group_id: 'g', "
                    "name: 'Bob'})",
                    {{"ada", ada},
                     {"other", other},
                     {"lovelace", lovelace},
                     {"knows", uuid_text(numbered_uuid(4))},
                     {"bob", uuid_text(numbered_uuid(5))}}));
    // She trusts herself.
    const Bytes uuid = numbered_uuid(0xabc).to_bytes();
    must(node.engine().commit(exec::CommitMode::kBackground,
                              {.effects = {pb::Effect::put_edge(
                                   {.edge_uuid = numbered_uuid(6).to_bytes(),
                                    .etype = graph::etypes::kRelatesTo,
                                    .src = uuid,
                                    .dst = uuid,
                                    .group_id = "g",
                                    .acl_tag = graph::AclTag::group_for("g").to_bytes()})}}));
  }

  auto merge(const pb::MergeEntitiesRequest& request) const {
    return node.call(pb::AdminService::kMergeEntities, request);
  }

  const std::string ada = uuid_text(numbered_uuid(1));
  const std::string lovelace = uuid_text(numbered_uuid(0xabc));
  const std::string other = uuid_text(numbered_uuid(3));
};

TEST_F(MergeMethodsTest, APlanIsCarriedOutOnceConfirmed) {
  // Three spellings of one entity.
  pb::MergeEntitiesRequest request{
      .group_id = "g",
      .winner_uuid = ada,
      .loser_uuids = {lovelace, "{" + lovelace + "}", to_hex(numbered_uuid(0xabc).view())}};
  EXPECT_THAT(error_text(merge(request)), HasSubstr("it would fold 1 entities into " + ada));

  pb::MergeEntitiesResponse expected{
      .group_id = "g",
      .winner_uuid = ada,
      .winner_name = "Ada",
      .losers = {{.uuid = lovelace, .name = "Lovelace", .incident_edges = 2}},
      .edges_to_repoint = 2,
      .aliases_to_fold = {"Lovelace"},
      .dry_run = true};
  request.dry_run = true;
  EXPECT_EQ(must(merge(request)), expected);
  EXPECT_EQ(must(merge(request)), expected) << "a dry run changes nothing";

  request.dry_run = expected.dry_run = false;
  request.confirm = expected.applied = true;
  EXPECT_EQ(must(merge(request)), expected);
  EXPECT_THAT(must(node.cypher("MATCH (n {uuid: $ada})-[r]->(m) RETURN m.name ORDER BY m.name",
                               {{"ada", ada}})),
              ElementsAre(HasSubstr("Ada"), HasSubstr("Bob")));

  expected = {.group_id = "g",
              .winner_uuid = ada,
              .winner_name = "Ada",
              .losers = {{.uuid = lovelace,
                          .name = "Lovelace",
                          .already_superseded = true,
                          .superseded_by = ada}}};
  EXPECT_EQ(must(merge(request)), expected);
  EXPECT_THAT(
      error_text(
          merge({.group_id = "g", .winner_uuid = lovelace, .loser_uuids = {ada}, .confirm = true})),
      HasSubstr("Merge onto " + ada + " instead"));
}

// As DEDUP leaves them: marked, and with all that they know.
TEST_F(MergeMethodsTest, AMarkAloneIsNoMerge) {
  must(node.cypher(
      "MATCH (n {uuid: $lovelace}) SET n.superseded_by = $ada, n.aliases = ['Countess'] "
      "WITH n MATCH (a {uuid: $ada}) "
      "MERGE (n)-[:SUPERSEDES {uuid: $edge, group_id: 'g'}]->(a)",
      {{"ada", ada}, {"lovelace", lovelace}, {"edge", uuid_text(numbered_uuid(7))}}));
  const pb::MergeEntitiesRequest request{
      .group_id = "g", .winner_uuid = ada, .loser_uuids = {lovelace}, .confirm = true};
  const auto merged = must(merge(request));
  EXPECT_EQ(merged.edges_to_repoint, 2);
  EXPECT_THAT(merged.aliases_to_fold, ElementsAre("Countess", "Lovelace"));
  EXPECT_THAT(must(node.cypher("MATCH (n)-[r]->(m) RETURN n.name + ' ' + m.name AS pair "
                               "ORDER BY pair")),
              ElementsAre(HasSubstr("Ada Ada"), HasSubstr("Ada Bob"), HasSubstr("Lovelace Ada")));
  EXPECT_FALSE(must(merge(request)).applied);
}

TEST_F(MergeMethodsTest, WhatWasBroughtBackCanBeMerged) {
  must(node.cypher("MATCH (n:Entity {group_id: 'g'}) SET n.superseded_by = null"));
  EXPECT_TRUE(
      must(merge({.group_id = "g", .winner_uuid = ada, .loser_uuids = {lovelace}, .confirm = true}))
          .applied);
  EXPECT_THAT(
      must(node.cypher("MATCH (n {uuid: $lovelace}) RETURN n.superseded_by IS NOT NULL AS gone",
                       {{"lovelace", lovelace}})),
      ElementsAre(HasSubstr("true")));
}

// Of two entries about one fact, only one may have been told that it is over.
TEST_F(MergeMethodsTest, WhatHasEndedDoesNotHoldAgain) {
  const storage::Uuid16 bob = numbered_uuid(5);
  constexpr int64_t kEnd = 20;
  struct Case {
    std::string relation;
    std::optional<int64_t> winner_end, loser_end;
    int64_t open_since;
    std::optional<int64_t> end;
  };
  const Case cases[] = {{"LIVES_WITH", kEnd, {}, 10, kEnd},
                        {"WORKS_WITH", {}, kEnd, 10, kEnd},
                        {"MARRIED_TO", kEnd, {}, 30, {}}};  // again
  std::vector<pb::Effect> effects;
  for (const Case& it : cases) {
    for (const auto& [node, end] :
         {std::pair(numbered_uuid(1), it.winner_end), {numbered_uuid(0xabc), it.loser_end}}) {
      effects.push_back(pb::Effect::put_edge(
          {.edge_uuid = graph::identity::fact_edge_uuid(node, bob, it.relation).to_bytes(),
           .etype = graph::etypes::kRelatesTo,
           .src = node.to_bytes(),
           .dst = bob.to_bytes(),
           .name = it.relation,
           .group_id = "g",
           .acl_tag = graph::AclTag::group_for("g").to_bytes(),
           .t_created_us = end ? 1 : it.open_since,
           .t_invalid_us = end}));
    }
  }
  must(node.engine().commit(exec::CommitMode::kBackground, {.effects = std::move(effects)}));
  must(merge({.group_id = "g", .winner_uuid = ada, .loser_uuids = {lovelace}, .confirm = true}));
  rivize::Txn txn = node.engine().store().begin();
  for (const Case& it : cases) {
    const auto fact =
        must(graph::get_edge(txn, node.engine().store(), node.engine().shard(),
                             graph::identity::fact_edge_uuid(numbered_uuid(1), bob, it.relation)));
    EXPECT_EQ(fact->t_invalid_us, it.end) << it.relation;
  }
}

// Each is the first that its entity was told of the relation.
TEST_F(MergeMethodsTest, FactsThatSayDifferentThingsAreAllKept) {
  const storage::Uuid16 bob = numbered_uuid(5);
  const auto uuid_of = [&](int who, std::string_view relation) {
    return graph::identity::fact_edge_uuid(numbered_uuid(who), bob, relation);
  };
  std::vector<pb::Effect> effects;
  for (const auto& [who, relation, fact] : {std::tuple(1, "VISITS", "Ada visits Bob."),
                                            {0xabc, "VISITS", "Lovelace was robbed at Bob's."},
                                            {1, "LIKES", "The Countess likes Bob."},
                                            {0xabc, "LIKES", "Lovelace likes Bob."},
                                            {1, "TRUSTS", "Ada distrusts Bob."},
                                            {0xabc, "TRUSTS", "Lovelace trusts Bob."},
                                            {0xabc, "ADMIRES", "Lovelace admires Bob."}}) {
    const Bytes uuid = uuid_of(who, relation).to_bytes();
    effects.push_back(pb::Effect::put_edge({.edge_uuid = uuid,
                                            .etype = graph::etypes::kRelatesTo,
                                            .src = numbered_uuid(who).to_bytes(),
                                            .dst = bob.to_bytes(),
                                            .name = relation,
                                            .fact = fact,
                                            .group_id = "g",
                                            .acl_tag = graph::AclTag::group_for("g").to_bytes(),
                                            .episodes = {numbered_uuid(who).to_bytes()}}));
    effects.push_back(pb::Effect::set_vector(
        {.vkind = graph::kFactVectors, .uuid = uuid, .values = {static_cast<float>(who)}}));
  }
  must(node.engine().commit(exec::CommitMode::kBackground, {.effects = std::move(effects)}));
  must(node.cypher("MATCH (a {uuid: $ada}) SET a.aliases = ['Countess']", {{"ada", ada}}));
  must(node.cypher("MATCH ()-[f {uuid: $fact}]->() SET f.name = 'DISTRUSTS'",
                   {{"fact", uuid_text(uuid_of(1, "TRUSTS"))}}));
  must(node.cypher(
      "CREATE (:Conflict {uuid: $u, group_id: 'g', disputed_facts: [$robbed, $admires]})",
      {{"u", uuid_text(numbered_uuid(8))},
       {"robbed", uuid_text(uuid_of(0xabc, "VISITS"))},
       {"admires", uuid_text(uuid_of(0xabc, "ADMIRES"))}}));
  must(merge({.group_id = "g", .winner_uuid = ada, .loser_uuids = {lovelace}, .confirm = true}));
  EXPECT_THAT(
      must(node.cypher("MATCH ({uuid: $ada})-[f:RELATES_TO]->({name: 'Bob'}) "
                       "RETURN f.fact ORDER BY f.fact",
                       {{"ada", ada}})),
      ElementsAre(HasSubstr("Ada distrusts"), HasSubstr("Ada visits"), HasSubstr("admires"),
                  HasSubstr("Lovelace trusts"), HasSubstr("robbed"), HasSubstr("Countess likes")));
  EXPECT_THAT(must(node.call(pb::MemoryService::kListConflicts, {.group_id = "g"})).conflicts,
              testing::SizeIs(1));
}

TEST_F(MergeMethodsTest, AnUnclearOrImpossibleOneIsRefused) {
  const std::string nobody = uuid_text(numbered_uuid(99));
  const std::pair<pb::MergeEntitiesRequest, std::string> cases[] = {
      {{}, "INVALID_ARGUMENT: group_id is required: a merge is scoped to exactly one group"},
      {{.group_id = "g", .winner_uuid = "a\""},
       "INVALID_ARGUMENT: winner_uuid \"a\\\"\" is not a valid uuid"},
      {{.group_id = "g", .winner_uuid = ada},
       "INVALID_ARGUMENT: loser_uuids is required: name at least one entity to fold into the "
       "winner"},
      {{.group_id = "g", .winner_uuid = ada, .loser_uuids = {"x", ada}},
       "INVALID_ARGUMENT: loser uuid \"x\" is not a valid uuid"},
      {{.group_id = "g", .winner_uuid = ada, .loser_uuids = {ada, "x"}},
       "INVALID_ARGUMENT: the winner " + ada +
           " also appears in loser_uuids; a merge cannot fold an entity into itself"},
      {{.group_id = "g", .winner_uuid = nobody, .loser_uuids = {ada}, .dry_run = true},
       "NOT_FOUND: winner " + nobody + " names no node on the shard that owns group g"},
      {{.group_id = "g", .winner_uuid = ada, .loser_uuids = {nobody}, .dry_run = true},
       "NOT_FOUND: loser " + nobody + " names no node on the shard that owns group g"},
      {{.group_id = "g", .winner_uuid = other, .loser_uuids = {ada}, .dry_run = true},
       "INVALID_ARGUMENT: winner " + other +
           " is not in group g; a merge never crosses a group boundary"},
      {{.group_id = "g", .winner_uuid = ada, .loser_uuids = {other}, .dry_run = true},
       "INVALID_ARGUMENT: loser " + other +
           " is not in group g; a merge never pulls facts across groups"},
  };
  for (const auto& [request, refusal] : cases) EXPECT_EQ(error_text(merge(request)), refusal);
}

}  // namespace
}  // namespace kelbrant::service
