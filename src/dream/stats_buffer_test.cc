#include "dream/stats_buffer.h"

#include <cmath>

#include "graph/testing/shard_fixture.h"

namespace kelbrant::dream {
namespace {

using graph::numbered_uuid;

class Stats : public graph::ShardTest {
 protected:
  std::optional<pb::Stats> stored(uint64_t element) const {
    return must(in_txn(graph::get_stats, numbered_uuid(element)));
  }
};

TEST_F(Stats, AFlushAddsToWhatIsStored) {
  StatsBuffer buffer;
  buffer.record_access(numbered_uuid(1), 20);
  buffer.record_access(numbered_uuid(1), 10);
  EXPECT_EQ(must(buffer.flush_accesses(*store, kShard)), 1);
  EXPECT_EQ(must(buffer.flush_accesses(*store, kShard)), 0);
  buffer.record_access(numbered_uuid(1), 15);
  must(buffer.flush_accesses(*store, kShard));
  EXPECT_EQ(stored(1), (pb::Stats{.access_count = 3, .last_access_ms = 20}));

  buffer.record_promotion(numbered_uuid(1), 0.5);
  buffer.record_promotion(numbered_uuid(1), 0.25);
  for (const float nothing : {0.0f, -1.0f, std::nanf("")}) {
    buffer.record_promotion(numbered_uuid(2), nothing);
  }
  EXPECT_EQ(must(buffer.flush_promotions(*store, kShard)), 1);
  EXPECT_EQ(stored(1),
            (pb::Stats{.access_count = 3, .last_access_ms = 20, .importance_promotion = 0.75}));
  EXPECT_EQ(stored(2), std::nullopt);
}

}  // namespace
}  // namespace kelbrant::dream
