// A node with the meta group and two data groups, on a free port. Their state machines store each
// command as a text and count it, so that one applied twice shows.

#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "edge/server.h"
#include "raft/net/shard_host.h"
#include "storage/store.h"

namespace kelbrant::raft {

inline constexpr GroupId kTestGroups[] = {0, 3, 4};

struct TestHostOptions {
  std::vector<NodeId> voters = {1, 2, 3};
  // Null for plaintext.
  std::shared_ptr<const NodeTls> tls = nullptr;
  bool gated_plaintext = false;
  PeerDirectory::Addresses peers = {};
};

// Any failure to start ends the program.
class TestHost {
 public:
  TestHost(NodeId node, const std::string& dir, TestHostOptions options);

  ShardHost& operator*() const { return *host_; }
  ShardHost* operator->() const { return host_.get(); }
  const std::string& address() const { return address_; }
  const storage::Store& store(GroupId group) const { return *stores_.at(group); }

  // Proposes the text as a command to the group, here or on the node that leads it.
  edge::Result<> write(GroupId group, const std::string& text) const;

 private:
  std::map<GroupId, std::shared_ptr<storage::Store>> stores_;
  std::unique_ptr<ShardHost> host_;
  std::string address_;
  std::unique_ptr<edge::Server> server_;
};

// The command that carries the text to a group of this kind. A text that begins with "fill"
// replaces the previous such text, and is not counted.
pb::RaftCommand text_command(GroupId group, std::string text);

}  // namespace kelbrant::raft
