// The `core` workload of raft_bench: the speed of the consensus library alone. Three raw nodes with
// their storage in memory take turns on one thread, and 64 writers each wait for their command.

#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "raft/core/raw_node.h"
#include "raft/core/testing/memory_storage.h"

namespace kelbrant::bench {

class RaftCoreGroup {
 public:
  RaftCoreGroup() {
    for (raft::core::NodeId id : {0, 1, 2}) members_.emplace_back(id);
    members_[0].node.campaign();
    settle();
  }

  // Returns when all three have applied the commands.
  void replicate(uint64_t commands, const Bytes& command) {
    for (uint64_t i = 0; i < commands; ++i) sure(members_[0].node.propose(command));
    settle();
    for (Member& member : members_) {
      INVARIANT(member.node.applied() == members_[0].node.last_index(), "all apply every command");
      compact_now_and_then(member);
    }
  }

 private:
  static constexpr uint64_t kKeptEntries = 10'000;

  template <typename T, typename E>
  static T sure(Result<T, E> result) {
    if (!result) fatal(result.error().message());
    if constexpr (!std::is_void_v<T>) return std::move(*result);
  }

  struct Member {
    explicit Member(raft::core::NodeId id)
        : node(sure(raft::core::RawNode::create({.id = id, .seed = id}, storage))) {}

    raft::core::MemoryStorage storage{{0, 1, 2}};
    raft::core::RawNode node;
  };

  void settle() {
    for (bool busy = true; std::exchange(busy, false);) {
      for (Member& member : members_) {
        if (!member.node.has_ready()) continue;
        run_pass(member);
        busy = true;
      }
    }
  }

  void run_pass(Member& member) {
    raft::core::Ready ready = sure(member.node.ready());
    deliver(ready.early_messages);
    member.storage.append(std::move(ready.entries));
    if (ready.must_sync) member.storage.set_hard_state(*ready.hard_state);
    deliver(ready.late_messages);
    raft::core::LightReady light = sure(member.node.advance_append());
    deliver(light.messages);
    apply(member, ready.committed_entries);
    apply(member, light.committed_entries);
  }

  void deliver(std::vector<raft::core::Message>& messages) {
    for (raft::core::Message& message : messages) {
      Member& receiver = members_[message.to];
      sure(receiver.node.step(std::move(message)));
    }
  }

  static void apply(Member& member, const std::vector<raft::core::Entry>& entries) {
    for (const raft::core::Entry& entry : entries) {
      if (!entry.is_change()) continue;
      member.storage.set_conf_state(sure(member.node.apply_change(entry)));
    }
    if (!entries.empty()) member.node.advance_apply_to(entries.back().index);
  }

  static void compact_now_and_then(Member& member) {
    raft::core::Index applied = member.node.applied();
    if (applied < sure(member.storage.first_index()) + kKeptEntries) return;
    member.storage.compact(
        {.meta = {member.node.conf_state(), applied, sure(member.storage.term(applied))}});
  }

  std::deque<Member> members_;
};

inline double raft_core_commands_per_second(uint64_t commands) {
  constexpr uint64_t kWriters = 64;
  const Bytes command(100, 'c');
  RaftCoreGroup group;
  auto start = std::chrono::steady_clock::now();
  uint64_t done = 0;
  for (; done < commands; done += kWriters) group.replicate(kWriters, command);
  return done / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace kelbrant::bench
