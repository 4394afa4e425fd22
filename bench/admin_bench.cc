// admin_bench DIR [WORKLOAD...]
//
// The cost of administrative operations on a large store. A line gives the costs at two sizes,
// their ratio, and the largest ratio that is allowed (`must`) or wanted (`aim`).

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include <fmt/core.h>

#include "exec/wipe.h"
#include "graph/apply/feed.h"
#include "graph/builtins/names.h"
#include "log_workloads.h"
#include "store/workload.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

// Finds the largest commit, in rows.
class LargestCommit final : public graph::FeedFollower {
 public:
  void on_commit(uint64_t, std::span<const graph::RowChange> changes) override {
    rows = std::max(rows, changes.size());
  }
  void on_replaced() override { fatal("a commit is too large to be told row by row"); }

  size_t rows = 0;
};

struct WipeCost {
  double seconds = 0;
  size_t largest_commit = 0;
};

// The cost of wiping a group whose nodes have a fact each.
WipeCost wipe_group(const std::string& dir, uint64_t nodes) {
  const auto engine = must(exec::Engine::open(dir));
  const Bytes tag = storage::AclTag::group_for("group").to_bytes();
  Random random(1);
  storage::Uuid16 last = random_uuid(random);
  pb::EffectsBatch batch;
  for (uint64_t i = 0; i < nodes; ++i) {
    const storage::Uuid16 uuid = random_uuid(random);
    batch.effects.push_back(pb::Effect::put_node({.uuid = uuid.to_bytes(),
                                                  .labels = {graph::labels::kEntity},
                                                  .name = fmt::format("Entity {}", i),
                                                  .group_id = "group",
                                                  .acl_tag = tag,
                                                  .summary = "Works with the others"}));
    if (i > 0) {
      batch.effects.push_back(pb::Effect::put_edge({.edge_uuid = random_uuid(random).to_bytes(),
                                                    .etype = graph::etypes::kRelatesTo,
                                                    .src = uuid.to_bytes(),
                                                    .dst = last.to_bytes(),
                                                    .fact = "They have met",
                                                    .group_id = "group",
                                                    .acl_tag = tag}));
    }
    last = uuid;
    if (batch.effects.size() > 1000 || i + 1 == nodes) {
      must(engine->commit(exec::CommitMode::kBackground, batch));
      batch.effects.clear();
    }
  }

  const auto largest = std::make_shared<LargestCommit>();
  std::vector<graph::Cf> families;
  for (const storage::Family& family : storage::kFamilies) families.push_back(family.id);
  engine->feed().follow(families, largest);
  const double rate = per_second(1, [&] {
    must(exec::commit_wipe(*engine, {.effects = {pb::Effect::wipe_group({.group_id = "group"})}}));
  });
  return {1 / rate, largest->rows};
}

void wipe(const std::string& dir) {
  const WipeCost small = wipe_group(dir + "/small", 200'000);
  const WipeCost large = wipe_group(dir + "/large", 1'000'000);
  const double time = large.seconds / small.seconds;
  const double commit =
      static_cast<double>(large.largest_commit) / static_cast<double>(small.largest_commit);
  fmt::print(
      "200,000 nodes in {:.1f} s, 1,000,000 in {:.1f} s: {:.1f} times (must 15, aim 5){}; largest "
      "commit {} and {} rows: {:.2f} times (must 2, aim 1){}\n",
      small.seconds, large.seconds, time, time > 15 ? "  MISSED" : "", small.largest_commit,
      large.largest_commit, commit, commit > 2 ? "  MISSED" : "");
}

const Workloads kWorkloads = {{"log-page", log_page},
                              {"log-search", log_search},
                              {"capture", capture},
                              {"scrape", scrape},
                              {"wipe", wipe}};

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("admin_bench", kWorkloads, argc, argv);
}
