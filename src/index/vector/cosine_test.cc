#include "index/vector/cosine.h"

#include <limits>
#include <set>
#include <vector>

#include <hwy/targets.h>

#include "base/random.h"
#include "base/testing/test.h"
#include "index/vector/vector_table.h"

namespace kelbrant::index {
namespace {

TEST(Cosine, ComparesDirections) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  struct Case {
    std::vector<float> a;
    std::vector<float> b;
    float similarity;
  };
  const std::vector<Case> cases = {
      {{1, 0}, {0, 1}, 0},         {{1, 2}, {2, 4}, 1},           {{1, 2}, {-1, -2}, -1},
      {{0, 0}, {0, 0}, 1},         {{0, 0}, {1, 0}, 0},           {{1, 1}, {kInfinity, 0}, 0},
      {{1, 1}, {1e30F, 1e30F}, 0}, {{1, 1}, {1e-30F, 1e-30F}, 0}, {{1, 1}, {-kInfinity, 1}, 0},
  };
  for (const auto& [a, b, similarity] : cases) {
    EXPECT_FLOAT_EQ(must(cosine_similarity(a, b)), similarity) << testing::PrintToString(b);
    EXPECT_EQ(must(cosine_similarity(a, b)), must(cosine_similarity(b, a)));
  }
  EXPECT_EQ(error_text(cosine_similarity({}, {})), "cosine of zero-length vectors is undefined");
  EXPECT_EQ(error_text(cosine_similarity(std::vector<float>{1}, std::vector<float>{1, 2})),
            "cosine dimension mismatch: 1 vs 2");
}

// Replicas compare scores, and need not run on one kind of machine.
TEST(Cosine, IsTheSameOnEveryProcessor) {
  Random random(test_seed());
  for (const size_t dimension : {1, 31, 32, 100, 768}) {
    std::vector<float> a(dimension), b(dimension);
    for (float& component : a) component = static_cast<float>(random.next()) / 1e19F;
    for (float& component : b) component = static_cast<float>(random.next()) / 1e19F;
    std::set<float> similarities;
    std::set<float> estimates;
    std::set<float> scores;
    for (const int64_t target : hwy::SupportedAndGeneratedTargets()) {
      hwy::SetSupportedTargetsForTest(target);
      similarities.insert(must(cosine_similarity(a, b)));
      VectorTable table(dimension);
      table.reserve(1);
      table.put(0, a.data());
      auto probe = table.probe();
      table.aim(probe, b);
      float estimate = 0;
      probe.estimate(std::vector<uint32_t>{0}, {&estimate, 1});
      estimates.insert(estimate);
      scores.insert(probe.similarity_to(0));
    }
    hwy::SetSupportedTargetsForTest(0);
    EXPECT_EQ(similarities.size(), 1) << dimension;
    EXPECT_EQ(estimates.size(), 1) << dimension;
    EXPECT_EQ(scores.size(), 1) << dimension;
  }
}

// Searches skip what an estimate rules out, so its error bound must hold.
TEST(VectorTable, IsAsExactAsItSays) {
  Random random(test_seed());
  for (const size_t dimension : {1, 2, 63, 64, 100, 768, 5000}) {
    VectorTable table(dimension);
    std::vector<uint32_t> ids(40);
    table.reserve(ids.size());
    std::vector<float> vector(dimension);
    const auto draw = [&](uint64_t kind) {
      for (float& component : vector) {
        component = static_cast<float>(random.below(2001)) / 1000 - 1;
        if (kind == 1) component *= 1e-18F;
        if (kind == 2) component *= 1e18F;
        if (kind == 3 && !random.one_in(dimension)) component *= 1e-4F;  // one that outweighs all
        if (kind == 4) component = 0;
        if (kind == 5 && random.one_in(2)) component = std::numeric_limits<float>::infinity();
      }
    };
    std::vector<std::vector<float>> stored;
    for (uint32_t id = 0; id < ids.size(); ++id) {
      ids[id] = id;
      draw(id % 6);
      table.put(id, vector.data());
      stored.push_back(vector);
    }
    for (uint64_t kind = 0; kind < 6; ++kind) {
      draw(kind);
      auto probe = table.probe();
      table.aim(probe, vector);
      std::vector<float> estimates(ids.size());
      probe.estimate(ids, estimates);
      for (const uint32_t id : ids) {
        const float similarity = probe.similarity_to(id);
        EXPECT_NEAR(estimates[id], similarity, probe.error(id))
            << dimension << ' ' << kind << ' ' << id;
        EXPECT_NEAR(similarity, must(cosine_similarity(vector, stored[id])), 5e-4)
            << dimension << ' ' << kind << ' ' << id;
      }
    }
  }
}

// Images hold directions, and are loaded and written again and again.
TEST(VectorTable, ADirectionKeepsItsCode) {
  Random random(test_seed());
  for (const size_t dimension : {1, 3, 384, 200'000}) {
    VectorTable table(dimension);
    table.reserve(2);
    std::vector<float> vector(dimension);
    for (float& component : vector) component = static_cast<float>(random.below(2001)) / 1000 - 1;
    vector[0] = 1.1F;
    table.put(0, vector.data());
    table.put(1, table.direction(0).data());
    EXPECT_EQ(table.code(0), table.code(1)) << dimension;

    auto probe = table.probe();
    table.aim(probe, vector);
    EXPECT_NEAR(probe.similarity_to(1), 1, dimension > 384 ? 1e-4 : 0) << dimension;
  }
}

}  // namespace
}  // namespace kelbrant::index
