// Which field of a record a property is stored in, and what it takes.

#pragma once

#include <string_view>

#include "exec/error.h"
#include "storage/value.h"
#include "wire/pb/records.h"

namespace kelbrant::exec {

// Built-in properties have a field of their own; any other value becomes an attribute, null too.
// The uuid of a record takes only the value that it has.
Result<> set_node_property(pb::NodeRecord& node, std::string_view key, storage::Value value);
Result<> set_edge_property(pb::EdgeRecord& edge, std::string_view key, storage::Value value);

}  // namespace kelbrant::exec
