#include "pack/format/quota_scan.h"

#include <algorithm>
#include <array>
#include <optional>

#include "pack/format/wire_fields.h"

namespace kelbrant::pack {
namespace {

template <typename... Numbers>
constexpr uint32_t fields(Numbers... numbers) {
  return ((1u << numbers) | ...);
}

// The field numbers of the texts of each message.
constexpr uint32_t kNodeTexts = fields(2, 3, 4, 8, 9);
constexpr uint32_t kEdgeTexts = fields(4, 5, 6, 13, 14);
constexpr uint32_t kCitationTexts = fields(2, 3, 4, 8, 9, 10, 11, 12, 13);
constexpr uint32_t kEvidenceTexts = fields(5, 6);
constexpr uint32_t kCoreTexts = fields(3, 4, 5, 6, 7, 8, 11, 12, 14, 20);
constexpr uint32_t kCoreLists = fields(5, 7, 19, 20);
constexpr uint32_t kCoreFrames = 19;

bool is_in(uint32_t set, uint32_t number) { return number < 32 && (set >> number & 1) != 0; }

}  // namespace

Result<> QuotaScan::text(ByteView text) const {
  return enforce_limit("text_bytes", text.size(), limits_.max_text_bytes);
}

Result<> QuotaScan::reference() {
  return enforce_limit("references", ++references_, limits_.max_references);
}

Result<> QuotaScan::add(ItemKind kind, ByteView item) {
  switch (kind) {
    case ItemKind::kNode:
      return record(item, kNodeTexts, 5, fields(7));
    case ItemKind::kEdge:
      return record(item, kEdgeTexts, 7, fields(2, 3, 12));
    case ItemKind::kCitation:
      return citation(item);
    case ItemKind::kEvidence:
      return evidence(item);
  }
  return {};
}

Result<> QuotaScan::record(ByteView record, uint32_t texts, uint32_t properties,
                           uint32_t references) {
  WireFields fields(record);
  while (fields.next()) {
    if (!fields.has_content()) continue;
    if (is_in(texts, fields.number())) TRY(text(fields.content()));
    if (is_in(references, fields.number())) TRY(reference());
    if (fields.number() == properties) TRY(property(fields.content(), 1, 1));
  }
  return fields.check();
}

Result<> QuotaScan::property(ByteView property, uint64_t depth, uint64_t level) {
  TRY(enforce_limit("properties", ++properties_, limits_.max_properties));
  deepest_level_ = std::max(deepest_level_, level);
  WireFields fields(property);
  while (fields.next()) {
    if (fields.has_content(1)) TRY(text(fields.content()));
    if (fields.has_content(2)) TRY(value(fields.content(), depth, level + 1));
  }
  return fields.check();
}

Result<> QuotaScan::value(ByteView value, uint64_t depth, uint64_t level) {
  if (depth > limits_.max_value_depth) {
    return fail(PackError::nesting_too_deep(depth, limits_.max_value_depth));
  }
  deepest_level_ = std::max(deepest_level_, level);
  WireFields fields(value);
  while (fields.next()) {
    if (fields.has_content(5)) TRY(text(fields.content()));
    const bool is_list = fields.has_content(7);
    if (!is_list && !fields.has_content(8)) continue;
    deepest_level_ = std::max(deepest_level_, level + 1);
    WireFields parts(fields.content());
    while (parts.next()) {
      if (!parts.has_content(1)) continue;
      TRY(is_list ? this->value(parts.content(), depth + 1, level + 2)
                  : property(parts.content(), depth + 1, level + 2));
    }
    TRY(parts.check());
  }
  return fields.check();
}

Result<> QuotaScan::citation(ByteView citation) {
  WireFields fields(citation);
  while (fields.next()) {
    if (fields.has_content() && is_in(kCitationTexts, fields.number())) TRY(text(fields.content()));
  }
  return fields.check();
}

Result<> QuotaScan::evidence(ByteView evidence) {
  WireFields fields(evidence);
  while (fields.next()) {
    if (!fields.has_content()) continue;
    const size_t size = fields.content().size();
    if (fields.number() == 2) TRY(reference());
    if (fields.number() == 3) {
      TRY(enforce_limit("evidence_item_bytes", size, limits_.max_evidence_item_bytes));
      evidence_bytes_ = TRY(add_declared("evidence_bytes", evidence_bytes_, size));
      TRY(enforce_limit("evidence_bytes", evidence_bytes_, limits_.max_evidence_bytes));
    }
    if (is_in(kEvidenceTexts, fields.number())) TRY(text(fields.content()));
  }
  return fields.check();
}

Result<> scan_manifest(ByteView manifest, uint32_t frame_count, const PackLimits& limits) {
  std::optional<ByteView> core;
  WireFields parts(manifest);
  while (parts.next()) {
    if (parts.has_content(1)) {
      if (core) return refuse<PackError::kProtobufDecode>("manifest", "duplicate core field");
      core = parts.content();
    }
    if (!parts.has_content(2)) continue;
    WireFields hints(parts.content());
    while (hints.next()) {
      if (!hints.has_content(1)) continue;
      TRY(enforce_limit("text_bytes", hints.content().size(), limits.max_text_bytes));
    }
    TRY(hints.check());
  }
  TRY(parts.check());
  if (!core) return refuse<PackError::kMissingManifestCore>();

  std::array<uint64_t, 32> counts = {};
  WireFields fields(*core);
  while (fields.next()) {
    if (!fields.has_content()) continue;
    if (is_in(kCoreTexts, fields.number())) {
      TRY(enforce_limit("text_bytes", fields.content().size(), limits.max_text_bytes));
    }
    if (is_in(kCoreLists, fields.number())) {
      TRY(enforce_limit("manifest_repeated_fields", ++counts[fields.number()], limits.max_frames));
    }
  }
  TRY(fields.check());
  if (counts[kCoreFrames] > frame_count) {
    return refuse<PackError::kFrameCountMismatch>(counts[kCoreFrames], frame_count);
  }
  return {};
}

Result<> scan_attestation(ByteView attestation, const PackLimits& limits) {
  WireFields fields(attestation);
  while (fields.next()) {
    if (!fields.has_content(1)) continue;
    TRY(enforce_limit("text_bytes", fields.content().size(), limits.max_text_bytes));
  }
  return fields.check();
}

}  // namespace kelbrant::pack
