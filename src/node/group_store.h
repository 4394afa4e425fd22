// The stores of the Raft groups, which are made anew when a file of theirs is damaged.
//
// Whoever meets the damage, be it a read, a merge or a start, leaves a mark in the store's
// directory (storage/store.h). The node then ends (`watch_disk`), and the next start finds the
// mark. All that was confirmed is in the log and the image of the group, or of its other members.
// So the start sets the old directory aside, and the group fills a new store as it does after any
// loss. If the node ends before that is done, the next start simply goes on.
//
//   data-1            the new store
//   data-1.damaged    the old one
//   data-1.refill     index and term of the entry with which the new one has all that that had
//   data-1.kept-1     an old one for which there is no such entry
//
// An old one goes when the new one has applied that entry. On a node alone it may be the last copy
// of something: if the log may have lost its end, or the old store cannot be opened and so cannot
// tell how far it had followed that. Then it is kept for the operator.
//
// The same goes for the logs themselves: the groups go on from their states, and get the rest from
// their other members (docs/groups.md). A node alone may have had more in its logs, so the old ones
// stay until the operator deletes them.

#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/files/file.h"
#include "node/known_members.h"
#include "raft/error.h"
#include "raft/net/shard_host.h"
#include "raft/types.h"
#include "storage/store.h"

namespace kelbrant::node {

std::string raft_dir(const std::string& data_dir);

// Keeps other processes from opening the logs. Null if one has: this one learns so when it tries to
// open them, and must leave all stores alone until then.
raft::Outcome<std::unique_ptr<File>> lock_logs(const std::string& raft_dir);

// To be called before the logs are opened. A node alone fails if earlier damaged ones are still
// there, or a store that was not filled from these yet: it would take the part that it has for the
// whole. Others are sent what they lack, whatever is damaged.
raft::Outcome<> set_aside_damaged_logs(const std::string& raft_dir, const KnownMembers& members);

// To be called before the group is created. A store that nothing could fill again is opened as it
// is, and one of another version is refused, damaged or not.
raft::Outcome<std::shared_ptr<storage::Store>> open_group_store(
    const raft::ShardHost& host, const KnownMembers& members, raft::GroupId group,
    const std::string& dir, const storage::StoreOptions& options);

// Removes what `open_group_store` has set aside, or keeps it for the operator. To be called once
// the group has caught up, with the last entry that it has applied.
void retire_old_store(const std::string& dir, raft::Index applied);

// How many stores this process has made anew.
uint64_t stores_made_anew();

}  // namespace kelbrant::node
