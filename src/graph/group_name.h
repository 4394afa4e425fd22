// What a group may be called, and under which name it pays.

#pragma once

#include <string_view>

#include "base/bytes.h"
#include "storage/ids.h"

namespace kelbrant::graph {

// Refuses names that look like a document's scope, names with a zero byte, which ends the name
// where ids are derived, and the tag id 0, which means the whole cluster in grants.
inline bool is_group_name(std::string_view name) {
  return !name.starts_with("did:kelbrant:") && !name.contains('\0') &&
         storage::AclTag::group_for(name).id != 0;
}

// Under which name a group shares with others, whatever there is to share. A gate gives its callers
// the same (`edge::Payer`). It is the access tag, as some may call their group by any name with the
// same hash.
inline Bytes payer_of(std::string_view group_id) {
  return storage::AclTag::group_for(group_id).to_bytes();
}

}  // namespace kelbrant::graph
