// The working memory of a session, as several methods return it: its turns with the most attention.

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "service/group_call.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {

// Highest attention first. `method` is the caller's name.
edge::Result<std::vector<pb::SessionBufferItem>> working_memory_items(
    edge::Call& call, const Coordinator& coordinator, std::string_view method,
    std::string_view group_id, std::string_view session_id, float min_attention);

// The id of a turn where it is listed among nodes and edges.
Bytes working_memory_id(const graph::Uuid16& session, uint64_t seq);

}  // namespace kelbrant::service
