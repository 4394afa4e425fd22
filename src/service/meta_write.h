// How the methods for operators, such as those of `AdminService`, change what the whole cluster has
// agreed on. A group of them takes the node's `meta::MetaGroup`, which may be missing:
//
//   const auto meta = node.meta;
//   TRY(record_meta_write(meta.get(), "revocation", pb::MetaCommand::revoke({...})));

#pragma once

#include <string_view>

#include "edge/status.h"
#include "meta/meta_group.h"
#include "wire/pb/meta.h"

namespace kelbrant::service {

// Once it succeeds, the change holds and this node's replica shows it. The reply tells whether the
// cluster refused it, as it does with a key whose id is taken. FAILED_PRECONDITION without a meta
// group, and UNAVAILABLE if it may not have happened; the texts name the write.
edge::Result<pb::MetaReply> record_meta_write(const meta::MetaGroup* meta, std::string_view name,
                                              const pb::MetaCommand& command);

}  // namespace kelbrant::service
