// What each command of the meta group does to its rows.

#pragma once

#include "meta/rows.h"

namespace kelbrant::meta {

// Writes to the transaction and leaves the commit to the caller. A command that is refused or makes
// no sense writes nothing and is answered; only a fault of this node's disk or data is an error. So
// no command can stop the group.
Result<pb::MetaReply> apply_command(Txn& txn, const Store& store, const pb::MetaCommand& command);

}  // namespace kelbrant::meta
