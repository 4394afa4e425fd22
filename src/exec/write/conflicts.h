// Whether a script may still commit what it has computed, after others have written.

#pragma once

#include <cstdint>

#include "exec/error.h"
#include "exec/overlay.h"
#include "rivize/txn.h"
#include "storage/store.h"

namespace kelbrant::exec {

// Whether nobody has changed in between what the changes were made from: the elements that they
// create, replace or delete, the ends of new relationships, and what hangs on a deleted node. What
// the script has only read does not matter. Or else one that reads much could never commit on a
// busy shard.
Result<bool> still_holds(const Overlay& changes, const storage::Store& store, uint32_t shard,
                         rivize::Txn& then, rivize::Txn& now);

}  // namespace kelbrant::exec
