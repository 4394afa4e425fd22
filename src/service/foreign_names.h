// What methods do about names that callers choose, and ids that follow from those. Tenants share a
// shard, and none may take from another what it can compute or use up.

#pragma once

#include <optional>
#include <string_view>

#include "graph/takeover.h"
#include "service/group_call.h"

namespace kelbrant::service {

// INVALID_ARGUMENT unless a group may be called so. `route_group` asks for every write.
edge::Result<> require_group_name(std::string_view method, std::string_view group_id);

// The owner's own node at an id that follows from its name. If there is none, the caller adds it:
// what others have stored at this id goes.
graph::Result<std::optional<pb::NodeRecord>> claim_node(GroupWrite& write,
                                                        const graph::Uuid16& uuid,
                                                        const graph::Owner& owner);

// The id of a label that the caller has chosen.
BuildResult<uint32_t> callers_label(GroupWrite& write, std::string_view name);

}  // namespace kelbrant::service
