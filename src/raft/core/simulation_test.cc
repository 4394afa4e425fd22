#include "raft/core/testing/simulation.h"

#include <chrono>

#include "base/testing/test.h"

namespace kelbrant::raft::core {
namespace {

// Whether everything has happened at least once that the scenario allows.
bool is_complete(const Scenario& scenario, const Tally& tally) {
  return tally.commits > 0 && tally.reads > 0 && tally.reads_at_once > 0 && tally.damages > 0 &&
         tally.limps > 0 && (tally.snapshots > 0 || scenario.members == 1) &&
         (tally.changes > 0 || scenario.many_damages) &&
         (tally.lost_tails > 0 || scenario.many_damages || scenario.members == 2);
}

// Runs as many simulations as fit into a few seconds, however this was compiled, and more if they
// have not been complete by then.
void expect_sound(const Scenario& scenario) {
  constexpr uint64_t kLeastRuns = 50;
  constexpr uint64_t kMostRuns = 2000;
  auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(4);
  uint64_t seed = test_seed();
  Tally tally;
  for (uint64_t run = 0; run < kMostRuns; ++run, ++seed) {
    const bool is_late = std::chrono::steady_clock::now() > deadline;
    if (run >= kLeastRuns && is_late && is_complete(scenario, tally)) break;
    ASSERT_EQ(simulate(scenario, seed, tally), "") << "repeat with KELBRANT_TEST_SEED=" << seed;
  }
  EXPECT_TRUE(is_complete(scenario, tally));
}

TEST(Simulation, TwoMembers) { expect_sound({.members = 2, .founders = 2}); }
TEST(Simulation, ThreeMembers) { expect_sound({.members = 3, .founders = 3}); }
TEST(Simulation, FiveMembers) { expect_sound({.members = 5, .founders = 5}); }
TEST(Simulation, OneMemberGrowsToThree) { expect_sound({.members = 3, .founders = 1}); }
TEST(Simulation, ThreeMembersGrowToFive) { expect_sound({.members = 5, .founders = 3}); }

void expect_sound_disks(size_t members) {
  expect_sound({.members = members, .founders = members, .many_damages = true});
}

TEST(Simulation, DamagedDisksOfOne) { expect_sound_disks(1); }
TEST(Simulation, DamagedDisksOfTwo) { expect_sound_disks(2); }
TEST(Simulation, DamagedDisksOfThree) { expect_sound_disks(3); }
TEST(Simulation, DamagedDisksOfFive) { expect_sound_disks(5); }

// Each sabotage is noticed in at least one of five hundred simulations.
void expect_noticed(Sabotage sabotage, std::string_view as) {
  Scenario scenario{.members = 3, .founders = 3, .sabotage = sabotage};
  Tally tally;
  uint64_t seed = test_seed();
  for (int run = 0; run < 5000; ++run, ++seed) {
    std::string violation = simulate(scenario, seed, tally);
    if (!violation.ends_with(as)) continue;
    EXPECT_EQ(simulate(scenario, seed, tally), violation) << "the seed does not repeat it";
    return;
  }
  FAIL() << "never found that " << as;
}

TEST(Simulation, NoticesAnAcknowledgementBeforeTheWrite) {
  expect_noticed(Sabotage::kAcknowledgeBeforeWrite, "a committed entry was lost");
}

TEST(Simulation, NoticesAVoteBeforeTheWrite) {
  expect_noticed(Sabotage::kVoteBeforeWrite, "two leaders in one term");
}

TEST(Simulation, NoticesAReadWithoutAHeartbeat) {
  expect_noticed(Sabotage::kReadWithoutHeartbeat, "a read was older than a write");
}

TEST(Simulation, NoticesAReadAfterTheLease) {
  expect_noticed(Sabotage::kReadAfterLease, "a read was older than an answer");
}

TEST(Simulation, NoticesAVoteThatHidesADoubt) {
  expect_noticed(Sabotage::kHideDoubt, "a committed entry was lost");
}

}  // namespace
}  // namespace kelbrant::raft::core
