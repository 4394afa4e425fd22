// Conflict detection: whether a script that other writers have overtaken may still commit.

#pragma once

#include <cstdint>

#include "exec/error.h"
#include "exec/overlay.h"
#include "rivize/txn.h"
#include "storage/store.h"

namespace kelbrant::exec {

// Whether `now` still has what the changes were made from `then`: the elements that they create,
// replace or delete, the end nodes of new relationships, and the relationships of deleted nodes.
// What the script has only read may have changed: otherwise one that reads much could never commit
// on a busy shard.
Result<bool> still_holds(const Overlay& changes, const storage::Store& store, uint32_t shard,
                         rivize::Txn& then, rivize::Txn& now);

}  // namespace kelbrant::exec
