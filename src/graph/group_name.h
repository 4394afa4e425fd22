// What a group may be called.

#pragma once

#include <string_view>

#include "storage/ids.h"

namespace kelbrant::graph {

// Documents have scopes of their own, ids are derived from a name and what follows it behind a zero
// byte, and the number 0 stands for the whole cluster in grants.
inline bool is_group_name(std::string_view name) {
  return !name.starts_with("did:kelbrant:") && !name.contains('\0') &&
         storage::AclTag::group_for(name).id != 0;
}

}  // namespace kelbrant::graph
