#include "pack/format/manifest.h"

#include <optional>
#include <string_view>

#include "pack/format/canonical_form.h"
#include "pack/format/identity.h"
#include "wire/codec.h"

namespace kelbrant::pack {

using enum PackError::Kind;

Blake3Digest manifest_digest(const pb::PackManifest& manifest) {
  return blake3(wire::encode(
      pb::PackManifest{.core = manifest.core, .transport_hints = manifest.transport_hints}));
}

Cid semantic_cid(const pb::PackManifestCore& core) {
  return semantic_cid(wire::encode(core), core.frames);
}

Result<> check_declarations(const pb::PackManifestCore& core, const PackLimits& limits) {
  struct Count {
    pb::PackFrameKind kind;
    std::string_view name;
    uint64_t declared;
    uint64_t sum = 0;
  };
  Count counts[] = {{pb::PackFrameKind::kRecords, "record_count", core.record_count},
                    {pb::PackFrameKind::kCitations, "citation_count", core.citation_count},
                    {pb::PackFrameKind::kEvidence, "evidence_count", core.evidence_count}};
  TRY(enforce_limit("records", core.record_count, limits.max_records));
  TRY(enforce_limit("citations", core.citation_count, limits.max_citations));
  TRY(enforce_limit("evidence", core.evidence_count, limits.max_evidence));
  TRY(enforce_limit("content_frame_count", core.frames.size(), limits.max_frames));

  uint64_t bytes = 0;
  std::optional<uint64_t> last;
  for (const pb::PackFrameDescriptor& frame : core.frames) {
    if (last == frame.ordinal) return refuse<kDuplicateFrameOrdinal>(frame.ordinal);
    if (last > frame.ordinal) {
      return refuse<kInvalidFrameOrder>(
          "manifest content ordinals are not monotonically increasing");
    }
    last = frame.ordinal;
    TRY(check_frame(frame));
    TRY(enforce_limit("uncompressed_length", frame.uncompressed_bytes, limits.max_frame_bytes));
    bytes = TRY(add_declared("total_uncompressed_bytes", bytes, frame.uncompressed_bytes));
    for (Count& count : counts) {
      if (count.kind != frame.kind) continue;
      count.sum = TRY(add_declared(count.name, count.sum, frame.record_count));
    }
  }
  if (bytes != core.total_uncompressed_bytes) {
    return refuse<kUncompressedTotalMismatch>(core.total_uncompressed_bytes, bytes);
  }
  for (const Count& count : counts) {
    if (count.declared != count.sum) {
      return refuse<kManifestCountMismatch>(count.name, count.declared, count.sum);
    }
  }
  return {};
}

}  // namespace kelbrant::pack
