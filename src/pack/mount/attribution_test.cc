#include "pack/mount/attribution.h"

#include <limits>

#include "pack/mount/testing/mounted_hits.h"
#include "pack/stamps.h"

namespace kelbrant::pack {
namespace {

using cluster::HydratedResult;
using testing::ElementsAre;
using testing::HasSubstr;

std::vector<std::string> names_of(const std::vector<pb::ScoredResult>& results) {
  std::vector<std::string> names;
  for (const pb::ScoredResult& result : results) {
    names.push_back(result.pack ? "pack" : result.uuid);
  }
  return names;
}

TEST(MountedResults, RankByTheTrustInTheirPack) {
  MountedHits packs;
  const MountedScopes mounts = packs.mounts(0.5F);
  const auto results = [&](std::vector<HydratedResult> hits, uint32_t limit = 0) {
    return finalize_mounted_results(std::move(hits), mounts, true, limit);
  };
  const float nan = std::numeric_limits<float>::quiet_NaN();
  const auto ranked =
      results({packs.of_group("b", nan), packs.of_group("c", 0.6F), packs.node({.name = "pie"}, 1),
               packs.of_group("a", nan), packs.of_group("d", 0.5F), packs.of_group("e", 0.4F)});
  EXPECT_THAT(names_of(ranked), ElementsAre("c", "pack", "d", "e", "b", "a"));

  const auto alone = results({packs.node({.name = "pie"}, 1)}, 1).front();
  EXPECT_EQ(alone.score, 0.5F);
  EXPECT_EQ(alone.components,
            (std::vector<pb::ScoreComponent>{{"pre_pack_trust", 1}, {"pack_trust", 0.5F}}));
  EXPECT_EQ(alone.pack->title, packs.pack().title);
  EXPECT_EQ(alone.pack->local_id, packs.local_id(1));
  EXPECT_EQ(alone.pack->trust_weight, 0.5F);

  HydratedResult unlikely = packs.node({.name = "pie"}, 1);
  unlikely.result.score = -1;
  EXPECT_EQ(results({unlikely}).front().score, -2);
}

TEST(MountedResults, AreLeftOutUnlessTheyProveTheirPack) {
  MountedHits packs;
  const MountedScopes mounts = packs.mounts(0.5F);
  const auto shows = [&](const HydratedResult& hit, const MountedScopes& among) {
    return !finalize_mounted_results({hit}, among, false, 0).empty();
  };
  const HydratedResult hit = packs.node({.name = "pie", .citation_ids = {packs.citation_id()}}, 1);
  EXPECT_TRUE(shows(hit, mounts));
  testing::internal::CaptureStderr();
  EXPECT_FALSE(shows(hit, {}));
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("radizezur retrieval invariant: dropped 1 rows without a resolved mount "
                        "and 0 rows with inconsistent immutable/catalog provenance"));

  const auto changed = [&](auto change) {
    HydratedResult other = hit;
    auto node = std::make_shared<exec::Node>(*hit.node);
    change(other, node->record);
    other.node = std::move(node);
    return shows(other, mounts);
  };
  const auto with = [&](std::string_view key, pb::PValue value) {
    return changed([&](HydratedResult&, pb::NodeRecord& record) {
      record.attributes.insert_or_assign(key, std::move(value));
    });
  };
  EXPECT_FALSE(changed([](HydratedResult& other, auto&) { ++other.shard; }));
  EXPECT_FALSE(changed([](HydratedResult& other, auto&) { other.result.uuid = "x"; }));
  EXPECT_FALSE(changed([](auto&, pb::NodeRecord& record) { record.uuid[0] ^= 1; }));
  EXPECT_FALSE(with(stamps::kPackCid, pb::PValue::string_value("00")));
  EXPECT_FALSE(with(stamps::kLocalId, pb::PValue::string_value("zz")));
  EXPECT_FALSE(with(stamps::kCitationIds, pb::PValue::list_value({})));
  EXPECT_FALSE(with(stamps::kCitations, pb::PValue::int_value(1)));
}

}  // namespace
}  // namespace kelbrant::pack
