// What a leader knows of another member's log, and what it may send there next.
//
//   probing       the last matching entry is unknown: one append, then wait for an answer
//   streaming     appends are pipelined without waiting for answers, up to a limit
//   snapshotting  a snapshot is on its way: no entries

#pragma once

#include <cstdint>
#include <deque>
#include <span>

#include "raft/core/config.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

class Progress {
 public:
  Progress(Index next, const Config& config)
      : next_(next),
        max_appends_(config.max_inflight_appends),
        max_bytes_(config.max_inflight_bytes) {}

  // The member has the leader's log durably up to here.
  Index match() const { return match_; }
  // The first entry of the next append.
  Index next() const { return next_; }

  bool append_due(Index last, Index commit) const;
  bool has_room() const { return inflight_.size() < max_appends_ && inflight_bytes_ < max_bytes_; }

  void sent_append(std::span<const Entry> entries, Index commit);
  void sent_snapshot(Index index, uint64_t give_up_at);
  // Sends nothing until the member answers a heartbeat.
  void pause();

  void acknowledged(Index index);
  // The append after `index` was rejected; the logs match at most up to `possible_match`.
  void rejected(Index index, Index possible_match);
  void answered_heartbeat(Index last);
  void unreachable();
  void tick(uint64_t now);

 private:
  enum class Mode { kProbing, kStreaming, kSnapshotting };

  struct Append {
    Index last;
    uint64_t bytes;
  };

  void enter(Mode mode, Index next);

  Mode mode_ = Mode::kProbing;
  Index match_ = 0;
  Index next_;
  bool prompted_ = true;  // an append is due even without anything new
  Index sent_commit_ = 0;
  std::deque<Append> inflight_;  // streaming: the unanswered appends
  uint64_t inflight_bytes_ = 0;
  uint64_t max_appends_;
  uint64_t max_bytes_;
  uint64_t give_up_at_ = 0;  // snapshotting
};

}  // namespace kelbrant::raft::core
