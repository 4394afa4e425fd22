// What it costs a commit to touch many families instead of one. No commit waits for a sync.

#include <filesystem>
#include <iterator>

#include "base/random.h"
#include "storage/key.h"
#include "workload.h"

namespace kelbrant::bench {
namespace {

using storage::Cf;

// What one applied batch typically writes to.
constexpr Cf kFamilies[] = {Cf::kGNode,  Cf::kGEdge,  Cf::kGOut,       Cf::kGIn,
                            Cf::kXLabel, Cf::kSMeta,  Cf::kSDedup,     Cf::kTPost,
                            Cf::kTStat,  Cf::kDDocid, Cf::kEnrichment, Cf::kGEdgeIncidence};

double commits_per_second(const std::string& dir, size_t families) {
  constexpr uint64_t kCommits = 20'000;
  std::filesystem::remove_all(dir);
  const auto store = open_store(dir);
  const Bytes value(100, 'v');
  Random random(1);
  return per_second(kCommits, [&] {
    for (uint64_t commit = 0; commit < kCommits; ++commit) {
      rivize::Txn txn = store->begin();
      for (size_t row = 0; row < 40; ++row) {
        const auto key = storage::Key::of(1u, random.next(), commit);
        must(txn.put((*store)[kFamilies[row % families]], key, value));
      }
      must(txn.commit());
    }
  });
}

const Workload kCommit("commit-40", [](const std::string& dir) {
  const auto [many, one] = best_of(
      3, [&] { return commits_per_second(dir, std::size(kFamilies)); },
      [&] { return commits_per_second(dir, 1); });
  return Outcome{"commits", many, "in one family", one, 0.9};
});

}  // namespace
}  // namespace kelbrant::bench
