#include "graph/episode.h"

#include <limits>

#include "base/testing/test.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"

namespace kelbrant::graph {
namespace {

using storage::uuid_text;

CanonicalEpisode turn(pb::AddEpisodeRequest request, uint64_t seq = 0, int64_t ingest_us = 1000) {
  const Uuid16 session = session_uuid_from_id(request.group_id, request.session_id);
  return canonicalize(std::move(request), session, seq, ingest_us, {});
}

// Clients keep these identifiers, so they never change.
TEST(Episode, IdentifiersAreFixed) {
  const pb::AddEpisodeRequest hello{.group_id = "g1", .session_id = "s1", .content = "hello"};
  EXPECT_EQ(uuid_text(turn(hello, 0).episode_uuid), "0c186322-07e0-f417-d9af-59544929c959");
  EXPECT_EQ(uuid_text(turn(hello, 1).episode_uuid), "329832bc-4f73-91a2-9831-df4bf56afd0e");
}

TEST(Episode, AGroupCannotNameTheSessionOfAnother) {
  EXPECT_NE(session_uuid_from_id("alpha", "default"), session_uuid_from_id("beta", "default"));
  EXPECT_NE(session_uuid_from_id("ab", "c"), session_uuid_from_id("a", "bc"));
}

TEST(Episode, EveryPartOfATurnChangesItsUuid) {
  const pb::AddEpisodeRequest base{.group_id = "g", .session_id = "s", .content = "c"};
  std::vector<pb::AddEpisodeRequest> others(6, base);
  others[0].group_id = "h";
  others[1].session_id = "t";
  others[2].content = "d";
  others[3].source_description = "d";
  others[4].t_ref_us = -1;
  others[5].kind = pb::EpisodeKind::kJson;
  for (const auto& other : others) EXPECT_NE(turn(other).episode_uuid, turn(base).episode_uuid);

  pb::AddEpisodeRequest same = base;
  same.enrich_mode = pb::EnrichMode::kDisabled;
  same.origin = {.source_class = pb::SourceClass::kLlm, .actor_id = "me"};
  EXPECT_EQ(turn(same).episode_uuid, turn(base).episode_uuid);
  EXPECT_EQ(turn(same).append.message->origin, same.origin);
  EXPECT_EQ(turn(base).append.message->origin, pb::Origin());
}

TEST(Episode, ATurnExpiresAfterThirtyDays) {
  constexpr int64_t kEnd = std::numeric_limits<int64_t>::max();
  EXPECT_EQ(turn({}, 0, 1000).append.message->expires_at_us, 2'592'000'001'000);
  EXPECT_EQ(turn({}, 0, kEnd - 5).append.message->expires_at_us, kEnd);
}

TEST(Episode, ADocumentIsTheOnlyTurnOfItsOwnSession) {
  const CanonicalEpisode episode = canonicalize_content(7, "abc", "text", 0, 5);
  EXPECT_EQ(episode.session_uuid,
            session_uuid_from_id("did:kelbrant:content:7", "content-ingest:abc"));
  EXPECT_EQ(episode.append.message->source_description, "content-ingest");
  const Bytes snapshot = hex_bytes("01 0000000000000007");
  EXPECT_EQ(episode.enrichment.checkpoint->filter_snapshot, snapshot);

  const Bytes group_tag = AclTag::group_for("g").to_bytes();
  EXPECT_EQ(record_acl_tag(snapshot, "g"), snapshot);
  for (const Bytes& other : {Bytes(), snapshot.substr(1), snapshot + "x",
                             hex_bytes("00 0000000000000007"), hex_bytes("02 0000000000000007")}) {
    EXPECT_EQ(record_acl_tag(other, "g"), group_tag);
  }
}

TEST(Episode, ALinkLeadsFromTheEpisodeToTheDocument) {
  const Uuid16 episode = storage::numbered_uuid(1);
  const Uuid16 document = storage::numbered_uuid(2);
  storage::SchemaRegistry names;
  names.add({.etypes = {{"DERIVED_FROM", 9}}});
  const auto effects = build_content_link(names, episode, "g", {.node = document}, 5);
  const pb::NodeRecord& node = *effects[0].op.put_node();
  EXPECT_EQ(node.uuid, episode.to_bytes());
  EXPECT_EQ(node.acl_tag, AclTag::group_for("g").to_bytes());
  const pb::EdgeRecord& edge = *effects[1].op.put_edge();
  EXPECT_EQ(edge.etype, 9);
  EXPECT_EQ(edge.src, episode.to_bytes());
  EXPECT_EQ(edge.dst, document.to_bytes());
  EXPECT_EQ(edge.acl_tag, node.acl_tag);
  EXPECT_EQ(edge.dst_shard, 0u);
  EXPECT_EQ(edge.routing_epoch, 0u);  // present although it is zero
}

}  // namespace
}  // namespace kelbrant::graph
