#include "graph/learning/fusion.h"

#include <cmath>

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph::fusion {
namespace {

using testing::Each;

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

class FusionRow : public ShardTest {};

TEST_F(FusionRow, IsReadAsStored) {
  const Vector weights = {1, 2, 3, 4, 5, 6, 7, -8};
  put_record(Cf::kFusionW, keys::fusion_w_key(kShard, storage::group_digest("g")),
             pb::FusionWeights{{weights.begin(), weights.end()}, 8});
  EXPECT_EQ(must(in_txn(get_fusion_weights, "g")), weights);
  EXPECT_EQ(must(in_txn(get_fusion_weights, "other")), std::nullopt);
}

}  // namespace
}  // namespace kelbrant::graph::fusion
