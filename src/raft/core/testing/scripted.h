// Fixtures for deterministic tests: a whole group, and one member whose peers are played by the
// test.

#pragma once

#include <initializer_list>
#include <vector>

#include "base/testing/test.h"
#include "raft/core/raw_node.h"
#include "raft/core/testing/cluster.h"
#include "raft/core/testing/memory_storage.h"

namespace kelbrant::raft::core {

inline constexpr uint64_t kHeartbeatTicks = kQuickConfig.heartbeat_ticks;
inline constexpr uint64_t kElectionTicks = kQuickConfig.election_min_ticks;

// A cluster that member 0 leads. The test fails if the checker has objected by its end.
class Group : public Cluster {
 public:
  explicit Group(size_t size) : Group(size, size) {}
  Group(size_t size, size_t founders, const Config& config = kQuickConfig);
  ~Group();

  // Each settles afterwards.
  Index write(NodeId leader);
  Index change(NodeId leader, std::vector<Change> changes);
};

// Entries without commands, the first at this index.
std::vector<Entry> entries_from(Index first, std::initializer_list<Term> terms);
// An entry of term 1.
Entry change_at(Index index, ConfChange change);

// Member 0 of the voters 0, 1 and 2, with a log of these terms, in the last of them.
class Solo {
 public:
  explicit Solo(std::initializer_list<Term> terms = {1}, Index commit = 0,
                const Config& config = kQuickConfig);

  void restart();
  // Does all the work that is ready, and returns the messages. Nothing is applied.
  std::vector<Message> drain();
  // Steps a message, from member 1 in the present term unless it says otherwise. A vote is for the
  // log that this member has.
  Result<> step(Message message);
  std::vector<Message> answer(Message message);
  // Wins the next term with the vote of member 1.
  void win();
  std::vector<Term> stored_terms();

  Config config;
  MemoryStorage storage{{0, 1, 2}};
  RawNode node;
  std::vector<Entry> handed_out;
  std::vector<ReadState> read_states;
};

}  // namespace kelbrant::raft::core
