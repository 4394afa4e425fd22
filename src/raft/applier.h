// The state machine of a group. The group owns it and calls it from one thread at a time.
//
// It stores a marker, the last entry that it has applied, in one atomic write with that entry's
// effects. The write need not be synced: what a power cut loses is applied again from the log.
// Beside it lies who belongs to the group, so that a member can go on from its state alone when its
// log is lost.
//
// A failure of `apply`, `on_applied_batch` or a restore is final. The member applies nothing more
// and leads no more until it is started again.

#pragma once

#include <functional>
#include <string>

#include "base/bytes.h"
#include "raft/error.h"
#include "raft/types.h"

namespace kelbrant::raft {

class RaftApplier {
 public:
  virtual ~RaftApplier() = default;

  virtual bool is_meta_group() const { return false; }

  // The marker as it is stored; index 0 if there is none.
  virtual Outcome<SnapshotMeta> durable_marker() = 0;

  // Applies a committed command, moves the marker to it, and returns the reply for its proposer.
  // Commands come in the order of the log, and only from beyond the marker.
  virtual Outcome<Bytes> apply(const Entry& entry) = 0;

  // After each run of commands, before their proposers are answered; and once at the start, if the
  // marker is above 0.
  virtual Outcome<> on_applied_batch() { return {}; }

  // Moves the marker forward over entries that are no commands, and stores the configuration there.
  // That is durable when it returns: a member that loses its log must know who belongs to the
  // group.
  virtual Outcome<> advance_marker(const SnapshotMeta& to) = 0;

  // Opens a view of the whole state, marker included, and returns a function that writes it to a
  // file. It runs on another thread while more commands are applied. The state machine outlives it.
  using WriteImage = std::move_only_function<Outcome<>(const std::string& path)>;
  virtual Outcome<WriteImage> open_snapshot() = 0;

  // Replaces the whole state by an image's. If that takes several writes, the first removes the
  // marker and the last stores the image's.
  virtual Outcome<> restore_from_file(const std::string& path) = 0;
};

}  // namespace kelbrant::raft
