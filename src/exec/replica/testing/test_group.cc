#include "exec/replica/testing/test_group.h"

#include <chrono>
#include <optional>
#include <utility>

namespace kelbrant::exec {

using namespace std::chrono_literals;

TestGroup::~TestGroup() {
  for (auto& [id, member] : members_) member.replica.reset();
}

FaultFileSystem& TestGroup::disk(raft::NodeId id) {
  auto& disk = members_[id].disk;
  if (!disk) disk = std::make_unique<FaultFileSystem>(seeds_.next());
  return *disk;
}

void TestGroup::start_all(const ReplicaOptions& options) {
  for (const raft::NodeId id : options.peers) start(id, options);
}

void TestGroup::start(raft::NodeId id, const ReplicaOptions& options,
                      std::unique_ptr<FaultFileSystem> disk) {
  Member& member = members_[id];
  member.replica.reset();
  if (disk) old_disks_.push_back(std::exchange(member.disk, std::move(disk)));
  member.replica = std::make_unique<Replica>(network_, id, this->disk(id), "/node", options);
}

void TestGroup::cut_power(raft::NodeId id, PowerLoss loss) {
  Member& member = members_.at(id);
  old_disks_.push_back(std::exchange(member.disk, member.disk->cut_power(loss)));
  member.replica.reset();
}

raft::NodeId TestGroup::leader() {
  raft::NodeId found = 0;
  const auto someone_leads = [&] {
    for (const auto& [id, member] : members_) {
      if (!member.replica) continue;
      const raft::RaftNode& node = member.replica->node();
      found = id;
      if (node.is_leader() && node.read_index(500ms) && node.is_leader()) return true;
    }
    return false;
  };
  INVARIANT(eventually(someone_leads), "the group finds a leader");
  return found;
}

raft::Index TestGroup::write(const std::string& text) {
  raft::Result<raft::Applied> applied;
  const auto written = [&] { return (applied = (*this)[leader()].write(text)).has_value(); };
  INVARIANT(eventually(written), applied.error().message());
  return applied->index;
}

void TestGroup::change(raft::core::ChangeKind kind, raft::NodeId id) {
  raft::Result<raft::ConfState> conf;
  const auto changed = [&] {
    return (conf = (*this)[leader()].node().propose_conf_change({kind, id})).has_value();
  };
  INVARIANT(eventually(changed), conf.error().message());
}

void TestGroup::make_leader(raft::NodeId id) {
  const auto leads = [&] {
    const raft::NodeId now = leader();
    must((*this)[now].node().transfer_leader(id));
    return now == id;
  };
  INVARIANT(eventually(leads), "the leadership is handed over");
}

std::vector<std::string> TestGroup::converge() {
  std::optional<std::vector<std::string>> agreed;
  leader();
  for (const auto& [id, member] : members_) {
    if (!member.replica) continue;
    INVARIANT(eventually([&] { return member.replica->node().read_index(100ms).has_value(); }),
              fmt::format("node {} catches up", id));
    const std::vector<std::string> commands = stored_commands(member.replica->store());
    EXPECT_EQ(counted_commands(member.replica->store()), commands.size()) << "node " << id;
    if (!agreed) agreed = commands;
    EXPECT_EQ(commands, *agreed) << "node " << id;
  }
  return *agreed;
}

}  // namespace kelbrant::exec
