// The store of a Raft group, which is made anew when a file of it is damaged.
//
// Whoever meets the damage, be it a read, a merge or a start, leaves a mark in the store's
// directory (storage/store.h). The node then ends (`watch_disk`), and the next start finds the
// mark. All that was confirmed is in the log and the image of the group, or of its other members.
// So the start sets the old directory aside, and the group fills a new store as it does after any
// loss. The old one goes when that has caught up. If the node ends before, the next start simply
// goes on.

#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "raft/error.h"
#include "raft/net/shard_host.h"
#include "raft/types.h"
#include "storage/store.h"

namespace kelbrant::node {

// To be called before the group is created. A store that nothing could fill again is opened as it
// is.
raft::Outcome<std::shared_ptr<storage::Store>> open_group_store(
    const raft::ShardHost& host, raft::GroupId group, const std::string& dir,
    const storage::StoreOptions& options);

// Removes what `open_group_store` has set aside. To be called once the group has caught up.
void remove_old_store(const std::string& dir);

// How often `open_group_store` has done that in this process.
uint64_t stores_made_anew();

}  // namespace kelbrant::node
