// What a group may be called.

#pragma once

#include <string_view>

#include "storage/ids.h"

namespace kelbrant::graph {

// Refuses names that look like a document's scope, names with a zero byte, which ends the name
// where ids are derived, and the tag id 0, which means the whole cluster in grants.
inline bool is_group_name(std::string_view name) {
  return !name.starts_with("did:kelbrant:") && !name.contains('\0') &&
         storage::AclTag::group_for(name).id != 0;
}

}  // namespace kelbrant::graph
