// A model of a group's driver and apply thread around one raw node, cut into steps so small that a
// kill can fall between any two of persisting, sending, applying and confirming.

#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "raft/core/raw_node.h"
#include "raft/core/read_lease.h"
#include "raft/core/testing/checker.h"
#include "raft/core/testing/memory_storage.h"

namespace kelbrant::raft::core {

// A rule that the driver breaks, to show that the checker notices.
enum class Sabotage {
  kNone,
  kAcknowledgeBeforeWrite,
  kVoteBeforeWrite,
  kReadWithoutHeartbeat,  // it answers the heartbeats of a read itself
  kReadAfterLease,        // it does not look at the clock when it reads
  kHideDoubt,             // its vote passes for that of a member that has forgotten nothing
};

class SimMember {
 public:
  // It starts at once, and sends by adding to `network`.
  SimMember(const Config& config, std::vector<NodeId> peers, Sabotage sabotage, Checker& checker,
            std::deque<Message>& network);

  void kill() { process_.reset(); }
  void restart();
  // While it is down: as if nothing behind `last` had been synced.
  void lose_log_after(Index last);

  // Each restarts the member without a part of what it had stored. It notices that, but not what is
  // missing; false if it could not notice.
  bool lose_writes(size_t count, bool with_state);  // the last ones to the log, votes included
  bool lose_disk();                                 // the whole log
  bool lose_machine();  // the state, and the image that it could be restored from
  static constexpr size_t kMostLostWrites = 40;
  // Restarts it as a new one, which does not know that it has promised anything.
  bool lose_everything();

  bool up() const { return process_.has_value(); }
  bool in_pass() const { return up() && process_->stage != Stage::kIdle; }
  // The node may be called only while the member is idle.
  bool idle() const { return up() && !in_pass(); }

  // Each takes one step, and says whether there was one to take.
  bool drive();
  bool apply();
  bool confirm();

  void tick();
  void receive(Message message);
  void read(const Context& context);
  // Reads what is applied, if it leads and may answer without asking.
  void read_at_once();
  void compact();

  RawNode& node() { return process_->node; }
  MemoryStorage& disk() { return disk_; }
  bool has_state() const { return machine_.marker.index > 0; }
  // What it will know to be committed when it restarts.
  Index known_commit();
  uint64_t digest() const { return machine_.digest; }
  uint64_t reads_served() const { return reads_served_; }
  uint64_t reads_at_once() const { return reads_at_once_; }
  bool has_waiting_reads() const { return !process_->reads.empty(); }
  uint64_t snapshots_installed() const { return snapshots_installed_; }

 private:
  enum class Stage { kIdle, kInstall, kWrite, kSendLate, kAdvance };
  using Job = std::variant<Entry, std::shared_ptr<const Snapshot>>;

  // Durable, like the disk. The marker is the last command, membership change or image.
  struct Machine {
    SnapshotMeta marker;
    uint64_t digest = 0;
  };
  struct PendingRead {
    Index at_least;
    std::optional<Index> index;
  };
  // The state in memory, which a kill loses.
  struct Process {
    RawNode node;
    Stage stage = Stage::kIdle;
    Ready ready;
    std::vector<Message> mailbox;
    std::deque<Job> jobs;
    Index applied = 0;
    std::optional<Entry> change;  // applied, and holding up the jobs until it is in force
    std::map<Context, PendingRead> reads;
    Index checked = 0;
    ReadLease lease;
    ReadLease::Time readable_until = 0;  // as readers see it
  };

  bool begin_pass();
  void write();
  void end_pass();
  void step(Message message);
  void send(std::vector<Message>& messages);
  void sabotage_pass();
  void restore(const Snapshot& snapshot);
  void publish();
  void serve_reads();
  void observe();

  Config config_;
  Sabotage sabotage_;
  Checker& checker_;
  std::deque<Message>& network_;
  const std::vector<NodeId> peers_;
  MemoryStorage disk_;
  std::deque<std::pair<MemoryStorage, Machine>> earlier_;  // before each of the last writes
  Machine machine_;
  std::optional<Process> process_;
  uint64_t ticked_at_ = 0;
  uint64_t reads_served_ = 0;
  uint64_t reads_at_once_ = 0;
  uint64_t snapshots_installed_ = 0;
};

}  // namespace kelbrant::raft::core
