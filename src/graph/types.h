// Names from src/storage/ that all files of src/graph/ use.

#pragma once

#include "storage/ids.h"
#include "storage/keys.h"
#include "storage/shard_view.h"

namespace kelbrant::graph {

using storage::AclTag;
using storage::Cf;
using storage::GroupDigest;
using storage::Key;
using storage::ShardView;
using storage::Store;
using storage::Uuid16;

namespace keys = storage::keys;

}  // namespace kelbrant::graph
