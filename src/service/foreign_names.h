// Checks for names that callers choose, and for ids that are computed from such names. Tenants
// share a shard, so none may occupy an id that another one will need.

#pragma once

#include <optional>
#include <string_view>

#include "graph/takeover.h"
#include "service/group_call.h"

namespace kelbrant::service {

// INVALID_ARGUMENT unless a group may have this name. `route_group` checks it for every write.
edge::Result<> require_group_name(std::string_view method, std::string_view group_id);

// The owner's node at an id that is computed from its name. If there is none, the caller has to add
// it, and the batch removes whatever other owners have stored at this id.
Result<std::optional<pb::NodeRecord>> claim_node(GroupWrite& write, const graph::Uuid16& uuid,
                                                 const graph::Owner& owner);

}  // namespace kelbrant::service
