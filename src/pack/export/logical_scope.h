// Finds what of a group goes into a pack. Only records of the group itself leave: an edge that
// leads to another one's, or to a record that is not knowledge but part of the conversation, fails
// the export rather than being left out.

#pragma once

#include <cstdint>

#include "graph/acl.h"
#include "graph/types.h"
#include "pack/export/export_error.h"
#include "pack/export/selection.h"
#include "pack/format/canonical_pack.h"

namespace kelbrant::pack {

// Reads the shard in this one transaction. It passes over all of the shard's nodes and edges, so a
// shard with more than a million of them exports nothing.
ExportResult<PackContent> export_logical_scope(rivize::Txn& txn, const graph::Store& store,
                                               uint32_t shard, const graph::AclScope& scope,
                                               const PackSelection& selection);

// The same content under the same manifest makes the same pack, down to its bytes. Of the manifest
// only what an author says of the pack is taken.
ExportResult<CanonicalPack> build_pack(pb::PackManifestCore manifest, PackContent content,
                                       const PackLimits& limits);

}  // namespace kelbrant::pack
