#include "graph/learning/fusion.h"

#include <cmath>

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph::fusion {
namespace {

using testing::Each;
using testing::FloatEq;
using testing::Pointwise;

TEST(FusionArithmetic, NormalizingIsASoftmaxAboveAFloor) {
  EXPECT_THAT(normalize({3, 3, 3, 3, 3, 3, 3, 3}), Each(0.125f));
  EXPECT_THAT(normalize({NAN, INFINITY, -INFINITY}), Each(0.125f));
  EXPECT_EQ(normalize({1000}),
            (Vector{0.6f + 0.05f, 0.05f, 0.05f, 0.05f, 0.05f, 0.05f, 0.05f, 0.05f}));
  // Bit for bit, since these are stored.
  EXPECT_EQ(materialized_weights({1, -2, 0.5f, 3, 0, 0.25f, -1, 2}),
            (pb::FusionWeights{{0.097098574f, 0.0523449f, 0.07856673f, 0.39801407f, 0.0673266f,
                                0.072247796f, 0.0563741f, 0.17802721f},
                               8}));
}

TEST(FusionArithmetic, WhatIsNotFiniteCountsAsZero) {
  EXPECT_EQ(weighted_sum({2, 1, NAN, 1e30f, 0, 0, 0, 4}, {3, INFINITY, 1, 1e30f, 0, 0, 0, 0.5f}),
            8);
  EXPECT_EQ(sgd_step({1, NAN, 1, 3e38f}, {2, 2, INFINITY, -3e38f}, -1, 0.25f),
            (Vector{0.5f, -0.5f, 1, 0}));
  EXPECT_EQ(sgd_step({1, INFINITY}, {2, 2}, NAN, 1), (Vector{1, 0}));
}

TEST(FusionArithmetic, SumsFromLeftToRight) {
  EXPECT_EQ(weighted_sum({1, 1, 1, 1, 1, 1, 1, 1}, {1e8f, 1, 1, 1, 1, 1, -1e8f, 1}), 1);
}

class FusionRow : public ShardTest {
 protected:
  std::optional<Vector> read_back(const pb::FusionWeights& row) const {
    put_record(Cf::kFusionW, keys::fusion_w_key(kShard, storage::group_digest("g")), row);
    return must(in_txn(get_fusion_weights, "g"));
  }
};

TEST_F(FusionRow, EightWeightsAreReadAsStored) {
  const Vector weights = {1, 2, 3, 4, 5, 6, 7, -8};
  for (const uint32_t dims : {0, 8}) {
    EXPECT_EQ(read_back({{weights.begin(), weights.end()}, dims}), weights);
  }
  EXPECT_EQ(must(in_txn(get_fusion_weights, "other")), std::nullopt);
}

TEST_F(FusionRow, SixWeightsKeepTheirProportions) {
  EXPECT_THAT(read_back({{0.05f, 0.05f, 0.05f, 0.05f, 0.05f, 0.05f}, 6}).value(), Each(0.125f));
  EXPECT_THAT(
      read_back({{0.75f, 0.05f, 0.01f, NAN, INFINITY, 0.05f}, 0}).value(),
      Pointwise(FloatEq(), Vector{0.5f, 0.05f, 0.05f, 0.05f, 0.05f, 0.05f, 0.125f, 0.125f}));
  EXPECT_EQ(read_back({{0.3f, 0.1f, 0.2f, 0.15f, 0.07f, 0.18f}, 6}),
            (Vector{0.21071428f, 0.08214286f, 0.14642857f, 0.11428572f, 0.06285714f, 0.13357143f,
                    0.125f, 0.125f}));
}

TEST_F(FusionRow, AnotherWidthIsColdAndReportedOnce) {
  const auto warning_for = [&](size_t width, uint32_t dims) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(read_back({std::vector<float>(width, 1), dims}), std::nullopt);
    return testing::internal::GetCapturedStderr();
  };
  EXPECT_EQ(warning_for(7, 8),
            "fusion_w row for group `g` is UNREADABLE: 7 weights (row says dims=8) — expected 8 "
            "(current) or 6 (pre-D14, adapted on read). This group fuses as COLD (the fixed RRF "
            "formula), so it ranks like an untrained group however much it was trained; its next "
            "materialization overwrites the row. Reported once per distinct width. This message "
            "changes no behaviour.\n");
  EXPECT_EQ(warning_for(7, 0), "");
  EXPECT_THAT(warning_for(8, 6), testing::HasSubstr("8 weights (row says dims=6)"));
  EXPECT_THAT(warning_for(6, 8), testing::HasSubstr("6 weights (row says dims=8)"));
}

}  // namespace
}  // namespace kelbrant::graph::fusion
