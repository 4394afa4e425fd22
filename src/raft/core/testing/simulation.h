// A random simulation of a group, reproducible by its seed: messages are lost, repeated and
// reordered, the network splits, members are killed between any two steps, clocks drift, and
// meanwhile clients write, read, change the membership, transfer and compact. Then the network is
// repaired, and a live majority has to elect a leader; then the others restart, and all have to
// catch up.

#pragma once

#include <cstdint>
#include <string>

#include "raft/core/testing/sim_member.h"

namespace kelbrant::raft::core {

struct Scenario {
  size_t members;
  size_t founders;  // the others can join later
  Sabotage sabotage = Sabotage::kNone;
  // Several disks are damaged at once, in place of one at a time and of membership changes.
  bool many_damages = false;
};

// Counts events, so that a test can tell a run without activity from a correct one.
struct Tally {
  uint64_t commits = 0;
  uint64_t changes = 0;
  uint64_t reads = 0;
  uint64_t reads_at_once = 0;
  uint64_t snapshots = 0;
  uint64_t lost_tails = 0;
  uint64_t damages = 0;
  uint64_t limps = 0;  // leaders found before the dead came back
};

// Adds to the tally, and returns the first violation; empty if there was none.
std::string simulate(const Scenario& scenario, uint64_t seed, Tally& tally);

}  // namespace kelbrant::raft::core
