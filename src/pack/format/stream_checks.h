// Checks that one part of a pack is in canonical form, for callers that read a file frame by frame
// and never hold it whole. They have to check the order of the items, and that references resolve,
// themselves.

#pragma once

#include "pack/format/item.h"
#include "pack/format/pack_error.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// The digest and the declared counts are not looked at.
Result<> validate_stream_manifest(const pb::PackManifest& manifest);

// These return the decoded item, which must be of the kind that the function names.
Result<LogicalRecord> validate_stream_record(const PackItem& record);
Result<pb::PackCitation> validate_stream_citation(const PackItem& citation);
Result<pb::PackEvidence> validate_stream_evidence(const PackItem& evidence);

}  // namespace kelbrant::pack
