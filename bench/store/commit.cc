// The cost of a commit to many column families instead of one. No commit waits for a sync.

#include <iterator>
#include <memory>

#include "base/random.h"
#include "storage/key.h"
#include "workload.h"

namespace kelbrant::bench {
namespace {

using storage::Cf;

// The column families to which one applied batch typically writes.
constexpr Cf kFamilies[] = {Cf::kGNode,  Cf::kGEdge,  Cf::kGOut,       Cf::kGIn,
                            Cf::kXLabel, Cf::kSMeta,  Cf::kSDedup,     Cf::kTPost,
                            Cf::kTStat,  Cf::kDDocid, Cf::kEnrichment, Cf::kGEdgeIncidence};

// Commits to a store of its own, a round at a time.
class Writer {
 public:
  Writer(const std::string& dir, size_t families) : store_(open_store(dir)), families_(families) {}

  double commits_per_second() {
    constexpr uint64_t kCommits = 1000;
    return per_second(kCommits, [&] {
      for (uint64_t i = 0; i < kCommits; ++i) commit();
    });
  }

 private:
  void commit() {
    rivize::Txn txn = store_->begin();
    for (size_t row = 0; row < 40; ++row) {
      const auto key = storage::Key::of(1u, random_.next(), commits_);
      must(txn.put((*store_)[kFamilies[row % families_]], key, value_));
    }
    must(txn.commit());
    ++commits_;
  }

  const std::shared_ptr<storage::Store> store_;
  const size_t families_;
  const Bytes value_ = Bytes(100, 'v');
  Random random_{1};
  uint64_t commits_ = 0;
};

// A machine's speed drifts by more than the goal allows, so the sides take turns in short rounds.
// Every round counts, also those that meet a rotation or a flush.
const Workload kCommit("commit-40", [](const std::string& dir) {
  constexpr int kRounds = 60;
  Writer many(dir + "/many", std::size(kFamilies));
  Writer one(dir + "/one", 1);
  double time_in_many = 0;
  double time_in_one = 0;
  for (int round = 0; round < kRounds; ++round) {
    time_in_many += 1 / many.commits_per_second();
    time_in_one += 1 / one.commits_per_second();
  }
  return Outcome{"commits", kRounds / time_in_many, "in one family", kRounds / time_in_one, 0.9};
});

}  // namespace
}  // namespace kelbrant::bench
