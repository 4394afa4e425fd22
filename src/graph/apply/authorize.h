// Records of an installed pack belong to the pack: only batches with a pack's own write origin
// create, change or remove them. Every handler asks here before it touches an element. The
// functions fail with `immutable_pack_record`.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

// For an element with this access tag.
Result<> authorize(const ApplyContext& ctx, const AclTag& tag);

// For the stored node, or the stored edge, with this uuid. False if there is none.
Result<bool> authorize_node(const ApplyContext& ctx, const Uuid16& uuid);
Result<bool> authorize_edge(const ApplyContext& ctx, const Uuid16& uuid);

// For both: a node and an edge of one uuid share their vectors.
Result<> authorize_element(const ApplyContext& ctx, const Uuid16& uuid);

}  // namespace kelbrant::graph
