// Converts between a Raft snapshot and the image descriptor in its data.

#pragma once

#include "raft/core/types.h"
#include "raft/error.h"
#include "raft/snapshot_store.h"
#include "raft/types.h"

namespace kelbrant::raft {

struct ServedImage {
  SnapshotDescriptor image;
  NodeId serving_node = 0;
};

core::Snapshot snapshot_of(const ServedImage& served, ConfState conf);

enum class SnapshotOrigin { kReceived, kStored };

// Fails unless the descriptor names the group's image at the snapshot's index and term. The origin
// only chooses the error texts.
Outcome<ServedImage> image_of(const core::Snapshot& snapshot, GroupId group, SnapshotOrigin origin);

}  // namespace kelbrant::raft
