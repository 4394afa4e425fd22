// Writes to the state that the whole cluster shares, for the methods of operators such as those of
// `AdminService`. They pass the node's `meta::MetaGroup`, which may be null:
//
//   const auto meta = node.meta;
//   TRY(record_meta_write(meta.get(), "revocation", pb::MetaCommand::revoke({...})));

#pragma once

#include <string_view>

#include "edge/status.h"
#include "meta/meta_group.h"
#include "wire/pb/meta.h"

namespace kelbrant::service {

// Returns once the command is committed and applied to this node's replica. The reply tells whether
// the cluster refused it, as it does with a key whose id is taken. FAILED_PRECONDITION without a
// meta group, and UNAVAILABLE if the command may not have been committed; the texts contain `name`.
edge::Result<pb::MetaReply> record_meta_write(const meta::MetaGroup* meta, std::string_view name,
                                              const pb::MetaCommand& command);

}  // namespace kelbrant::service
