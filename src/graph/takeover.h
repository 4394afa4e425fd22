// An id that follows from a group's name, or from what the group says, belongs to that group. But
// others can compute it too, and may have stored something there first.

#pragma once

#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

// Whose a record is. The group alone does not tell: it may be called like a document's.
struct Owner {
  template <typename Record>
  static Owner of(const Record& record) {
    return {record.group_id, record.acl_tag};
  }

  template <typename Record>
  bool owns(const Record& record) const {
    return record.group_id == group_id && record.acl_tag == acl_tag;
  }

  std::string_view group_id;
  ByteView acl_tag;
};

// What takes away whatever others have at this id, with all that hangs on it. It goes before what
// the owner stores there, in the same batch. Mostly nothing.
Result<std::vector<pb::Effect>> take_over(rivize::Txn& txn, const Store& store, uint32_t shard,
                                          const Uuid16& uuid, const Owner& owner);

}  // namespace kelbrant::graph
