// Selects the records of a group that go into a pack. Only the group's own knowledge is exported:
// an edge to another group's record, or to a part of a conversation, fails the export rather than
// being left out.

#pragma once

#include <cstdint>
#include <string_view>

#include "graph/types.h"
#include "pack/export/export_error.h"
#include "pack/export/selection.h"
#include "pack/format/canonical_pack.h"

namespace kelbrant::pack {

// Reads all nodes and edges of the group in this one transaction, and fails if there are more than
// a million.
kelbrant::Result<PackContent> export_logical_scope(const graph::ShardView& at,
                                                   std::string_view group_id,
                                                   const PackSelection& selection);

// Deterministic: the same content and manifest give the same bytes. Of the manifest, only the
// fields that an author fills in are used.
kelbrant::Result<CanonicalPack> build_pack(pb::PackManifestCore manifest, PackContent content,
                                           const PackLimits& limits);

}  // namespace kelbrant::pack
