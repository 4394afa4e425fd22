#include "pack/format/stream_checks.h"

#include "pack/format/canonical_form.h"

namespace kelbrant::pack {

Result<> validate_stream_manifest(const pb::PackManifest& manifest) {
  TRY(require_canonical("manifest", manifest));
  return {};
}

Result<LogicalRecord> validate_stream_record(const PackItem& record) {
  if (record.kind() == ItemKind::kNode)
    return require_canonical("record", record.decode<pb::PackNode>());
  return require_canonical("record", record.decode<pb::PackEdge>());
}

Result<pb::PackCitation> validate_stream_citation(const PackItem& citation) {
  return require_canonical("citation", citation.decode<pb::PackCitation>());
}

Result<pb::PackEvidence> validate_stream_evidence(const PackItem& evidence) {
  return require_canonical("evidence", evidence.decode<pb::PackEvidence>());
}

}  // namespace kelbrant::pack
