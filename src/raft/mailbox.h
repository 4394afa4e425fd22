// The one queue that a group's driver listens to. Any thread posts through an `Inbox`, which never
// waits; the driver takes all that has gathered at once, so that it shares one write of the log.

#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "raft/core/message.h"
#include "raft/error.h"
#include "raft/reply.h"
#include "raft/snapshot_store.h"
#include "raft/status.h"
#include "raft/types.h"

namespace kelbrant::raft {

using Instant = std::chrono::steady_clock::time_point;

namespace msg {

// From the transport.

struct Step {
  std::unique_ptr<core::Message> message;  // boxed, as it is thrice the size of any other
};
struct Unreachable {
  NodeId peer;
};

// Requests, described at the methods of `RaftNode` that make them and wait.

// Answered once the command is durable on a majority and applied here. An empty command is not
// shown to the state machine, and has an empty reply.
struct Propose {
  Bytes command;
  Reply<Applied> reply;
};
// Commands that depend on each other and on the state in `term`. They are proposed together, in
// order, and only in that term; after one is refused, so are all that follow.
struct ProposeRun {
  Term term = 0;
  std::vector<Propose> commands;
};
struct Campaign {
  Reply<> reply;
};
struct GetStatus {
  Reply<Status> reply;
};
struct ReadIndex {
  Instant deadline;
  Reader reader;
  Reply<Index> reply;
};
struct TransferLeader {
  NodeId target;
  Reply<> reply;
};
struct ConfChange {
  DodConfChange change;
  Reply<ConfState> reply;
};
struct Compact {
  Reply<Index> reply;
};
struct GetConfState {
  Reply<ConfState> reply;
};
struct Stop {};

// From the group's own threads: the apply thread's confirmations, and the end of a fetch.

struct AppliedBatch {
  Index up_to;
};
struct ImageRestored {
  Index index;
};
struct ImageWritten {
  Outcome<SnapshotDescriptor> image;
};
struct ApplyFailed {};
// This member has sent an image to another one. `content` is what could be read of it.
struct ImageServed {
  std::string id;
  ImageDigest content;
};
struct ImageFetched {
  Outcome<Lease> image;
};

}  // namespace msg

using DriverMsg =
    std::variant<msg::Step, msg::Unreachable, msg::Propose, msg::ProposeRun, msg::Campaign,
                 msg::GetStatus, msg::ReadIndex, msg::TransferLeader, msg::ConfChange, msg::Compact,
                 msg::GetConfState, msg::Stop, msg::AppliedBatch, msg::ImageRestored,
                 msg::ImageWritten, msg::ApplyFailed, msg::ImageFetched, msg::ImageServed>;

// The sending side. Cheap to copy, and may outlive the group.
class Inbox {
 public:
  // Once the driver has stopped, the message is dropped and its reply says so too.
  Result<> send(DriverMsg message) const;

  // For callers that learn of a failure from the reply, or ignore it.
  void post(DriverMsg message) const { (void)send(std::move(message)); }

  void step(core::Message message) const {
    post(msg::Step{std::make_unique<core::Message>(std::move(message))});
  }

 private:
  friend class Mailbox;
  struct Queue;

  explicit Inbox(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

  std::shared_ptr<Queue> queue_;
};

// The receiving side. It is made before its group, so that the transport can know the inbox first.
class Mailbox {
 public:
  Mailbox();
  Mailbox(Mailbox&&) noexcept = default;
  ~Mailbox() { close(); }

  Inbox inbox() const { return Inbox(queue_); }

  // Waits until the deadline at most for a message, then moves all into the empty `messages`.
  void take(std::vector<DriverMsg>& messages, Instant deadline);

  // Drops what is queued and refuses all that follows.
  void close();

 private:
  std::shared_ptr<Inbox::Queue> queue_;
};

}  // namespace kelbrant::raft
