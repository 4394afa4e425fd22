// Who votes in the groups of this node, as it last knew, with their addresses.
//
// The stores tell that, too. But what to do with a damaged store depends on whether others have a
// copy, so it is also kept apart from them, in the file `members` of the data directory:
//
//   0 0=http://10.0.0.1:7000,1=http://10.0.0.2:7000     the meta group
//   1 0=http://10.0.0.1:7000,1=http://10.0.0.2:7000     a shard
//
// A group's line is on the disk before anything is applied that lies behind a change of its
// members: whatever a node confirms alone, the file says that it is alone. If the file is lost,
// too, the node takes itself for alone, and throws nothing away.

#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/threads/mutex.h"
#include "node/cluster_config.h"
#include "raft/error.h"
#include "raft/net/peer_directory.h"
#include "raft/types.h"

namespace kelbrant::node {

class KnownMembers {
 public:
  explicit KnownMembers(const std::string& data_dir);

  // All that are known; none if the node has not had the group.
  std::vector<Peer> of(raft::GroupId group) const;
  std::vector<raft::NodeId> ids_of(raft::GroupId group) const;

  // Whether somebody else has a copy of every group.
  bool has_others() const;

  raft::Outcome<> remember(raft::GroupId group, const raft::ConfState& conf,
                           const raft::PeerDirectory& addresses);

 private:
  const std::string path_;
  mutable Mutex mutex_;
  std::map<raft::GroupId, std::vector<Peer>> members_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::node
