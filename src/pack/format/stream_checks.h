// Whether one part of a pack, taken alone, is in canonical form: for those who read a file frame by
// frame and never hold it whole. What needs the whole pack is theirs to check: the order of the
// items, and that all they refer to is there.

#pragma once

#include "pack/format/item.h"
#include "pack/format/pack_error.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// The digest and the declared counts are not looked at.
Result<> validate_stream_manifest(const pb::PackManifest& manifest);

// Return the decoded item. It is of the kind that the name says.
Result<LogicalRecord> validate_stream_record(const PackItem& record);
Result<pb::PackCitation> validate_stream_citation(const PackItem& citation);
Result<pb::PackEvidence> validate_stream_evidence(const PackItem& evidence);

}  // namespace kelbrant::pack
