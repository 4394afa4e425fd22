#include "raft/driver/write_pacer.h"

#include <algorithm>
#include <deque>

#include "base/testing/test.h"
#include "raft/config.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;

constexpr Instant::duration kWrite = 1ms;

// A leader that always has proposals, on a clock of its own. Each write is one entry.
class BusyLeader {
 public:
  explicit BusyLeader(bool paced) : paced_(paced) {}

  // From a proposal to the pass that hands out its entry, in writes. A follower answers so long
  // after the leader's write has ended.
  double mean_latency(Instant::duration round_trip) {
    double weighted = 0;
    Instant::duration covered{};
    for (int i = 0; i < 2000; ++i) {
      wait_if_told();
      for (; !open_.empty() && open_.front().answered <= now_; open_.pop_front(), ++committed_) {
        const Write& write = open_.front();
        const Instant::duration latency = now_ - write.began + write.gathered / 2;
        weighted += 1.0 * latency / kWrite * write.gathered.count();
        covered += write.gathered;
      }
      open_.push_back({now_, now_ - last_began_, now_ + kWrite + round_trip});
      last_began_ = now_;
      now_ += kWrite;
      if (paced_) pacer_.wrote(committed_ + open_.size(), committed_, last_began_, now_);
    }
    return weighted / static_cast<double>(covered.count());
  }

 private:
  struct Write {
    Instant began;
    Instant::duration gathered;  // for how long its proposals came in
    Instant answered;
  };

  void wait_if_told() {
    const size_t heard =
        std::ranges::count_if(open_, [&](const Write& write) { return write.answered <= now_; });
    if (const auto until = pacer_.waits_until(committed_ + heard, now_)) {
      now_ = std::min(*until, open_[heard].answered);
    }
  }

  const bool paced_;
  WritePacer pacer_;
  std::deque<Write> open_;
  Index committed_ = 0;
  Instant now_;
  Instant last_began_;
};

TEST(WritePacer, HelpsWithNearFollowersAndCostsLittleWithOthers) {
  // The bound is on the latency with the pacer, as a share of that without. One leader goes through
  // all cases, so it must also notice that the followers have moved.
  const std::pair<Instant::duration, double> cases[] = {
      {100us, 0.7}, {1500us, 1.03}, {200us, 0.8}, {2500us, 1.03}, {500us, 0.95}, {50ms, 1.03}};
  BusyLeader paced(true);
  BusyLeader unpaced(false);
  for (const auto& [round_trip, bound] : cases) {
    EXPECT_LT(paced.mean_latency(round_trip) / unpaced.mean_latency(round_trip), bound)
        << round_trip / 1us << " us";
  }
}

TEST(WritePacer, AStalledDiskBuysNoLongSilence) {
  const Instant end = Instant() + 5s;
  WritePacer pacer;
  pacer.wrote(11, 10, Instant(), end);
  EXPECT_EQ(pacer.waits_until(10, end), end + kTickInterval);
  EXPECT_EQ(pacer.waits_until(10, end + kTickInterval), std::nullopt);
}

}  // namespace
}  // namespace kelbrant::raft
