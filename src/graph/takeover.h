// Evicts other owners' elements from a derived uuid. A uuid derived from a group's name or texts
// belongs to that group, but others can compute it, too, and may have stored something there first.

#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

// The owner of a record. The group's name alone is ambiguous: it may be that of a document's scope.
struct Owner {
  template <typename Record>
  static Owner of(const Record& record) {
    return {record.group_id, record.acl_tag};
  }

  template <typename Record>
  bool owns(const Record& record) const {
    return record.group_id == group_id && record.acl_tag == acl_tag;
  }

  // Nothing if the record is another owner's.
  template <typename Record>
  std::optional<Record> own(std::optional<Record> record) const {
    if (record && !owns(*record)) record.reset();
    return record;
  }

  std::string_view group_id;
  ByteView acl_tag;
};

// The effects that delete another owner's node (with its edges) or edge under this uuid. They go
// into the owner's batch, before the effects that store its own. Usually there are none.
Result<std::vector<pb::Effect>> take_over(const ShardView& at, const Uuid16& uuid,
                                          const Owner& owner);

}  // namespace kelbrant::graph
