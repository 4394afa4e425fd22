#include "dream/jobs.h"

#include "base/testing/test.h"
#include "exec/testing/searched_shard.h"
#include "storage/testing/samples.h"

namespace kelbrant::dream {
namespace {

TEST(DreamJobs, AreQueuedOnceAndWaitForAWorker) {
  const exec::SearchedShard shard;
  exec::Engine& engine = *shard.engine();
  const DreamPolicies policies({}, std::make_shared<const settings::Resolver>());
  const NewDreamJob job{.uuid = storage::numbered_uuid(1),
                        .group_id = "g1",
                        .op = pb::DreamOp::kDecay,
                        .params = "anything"};
  EXPECT_TRUE(must(enqueue(engine, policies, job)));
  EXPECT_FALSE(must(enqueue(engine, policies, job)));

  const pb::DreamJob expected{.job_uuid = job.uuid.to_bytes(),
                              .scope = pb::DreamScope::group_id("g1"),
                              .op = pb::DreamOp::kDecay,
                              .params = "anything"};
  EXPECT_EQ(must(graph::get_dream_job(engine.store(), engine.shard(), job.uuid)), expected);
}

}  // namespace
}  // namespace kelbrant::dream
