// Identifiers that are derived from what they stand for: the same on every node and at every time,
// so that writing the same twice makes no second one.

#pragma once

#include <initializer_list>
#include <string_view>

#include "base/bytes.h"
#include "graph/types.h"

namespace kelbrant::graph::identity {

// Each part is hashed behind its length, so that no two lists of parts are the same bytes.
Uuid16 uuid_of_parts(std::string_view tag, std::initializer_list<ByteView> parts);

// `tag` keeps the kinds of link apart.
Uuid16 link_edge_uuid(std::string_view tag, const Uuid16& a, const Uuid16& b, ByteView payload);

}  // namespace kelbrant::graph::identity
