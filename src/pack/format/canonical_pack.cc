#include "pack/format/canonical_pack.h"

#include <algorithm>
#include <string_view>

#include "base/hash/blake3.h"
#include "pack/format/canonical_form.h"
#include "pack/format/manifest.h"
#include "pack/format/payload.h"
#include "pack/format/quota_scan.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using enum PackError::Kind;

constexpr size_t kMaxItemsInFrame = 1024;

// A record is nested in an entry, and that in a batch. Other readers may decode all of it at once.
constexpr uint64_t kLevelsAroundRecord = 2;

pb::PackRecordKind record_kind(std::span<const PackItem> items) {
  if (items.size() > 1) return pb::PackRecordKind::kUnspecified;
  switch (items.front().kind()) {
    case ItemKind::kNode:
      return pb::PackRecordKind::kNode;
    case ItemKind::kEdge:
      return pb::PackRecordKind::kEdge;
    default:
      return pb::PackRecordKind::kUnspecified;
  }
}

}  // namespace

Result<std::vector<pb::PackFrameDescriptor>> plan_content_frames(const PackContent& content,
                                                                 const PackLimits& limits) {
  struct Kind {
    pb::PackFrameKind kind;
    std::string_view name;
    std::span<const PackItem> items;
  };
  const Kind kinds[] = {
      {pb::PackFrameKind::kRecords, "record_payload", content.records()},
      {pb::PackFrameKind::kCitations, "citation_batch_payload", content.citations()},
      {pb::PackFrameKind::kEvidence, "evidence_batch_payload", content.evidence()}};
  std::vector<pb::PackFrameDescriptor> plan;
  Bytes payload;
  for (auto [kind, name, items] : kinds) {
    while (!items.empty()) {
      size_t count = std::min(items.size(), kMaxItemsInFrame);
      while (count > 1 && payload_size(items.first(count)) > limits.max_frame_bytes) count /= 2;
      const auto taken = items.first(count);
      TRY(enforce_limit(name, payload_size(taken), limits.max_frame_bytes));
      payload.clear();
      append_payload(taken, payload);
      plan.push_back({.kind = kind,
                      .record_kind = record_kind(taken),
                      .ordinal = plan.size(),
                      .digest = Bytes(as_view(blake3(payload))),
                      .uncompressed_bytes = payload.size(),
                      .record_count = count});
      items = items.subspan(count);
    }
  }
  TRY(enforce_limit("frame_count", plan.size(), limits.max_frames));
  return plan;
}

Result<CanonicalPack> CanonicalPack::normalize(pb::PackManifest manifest, PackContent content,
                                               const PackLimits& limits) {
  if (!manifest.core) return refuse<kMissingManifestCore>();
  TRY(content.sort());
  TRY(content.check_references());
  pb::PackManifestCore& core = *manifest.core;
  core.frames = TRY(plan_content_frames(content, limits));
  core.record_count = content.records().size();
  core.citation_count = content.citations().size();
  core.evidence_count = content.evidence().size();
  core.total_uncompressed_bytes = 0;
  for (const pb::PackFrameDescriptor& frame : core.frames) {
    core.total_uncompressed_bytes += frame.uncompressed_bytes;
  }
  TRY(make_canonical(manifest));
  manifest.manifest_digest = as_view(manifest_digest(manifest));
  return CanonicalPack(std::move(manifest), std::move(content));
}

Result<CanonicalPack> CanonicalPack::from_wire(pb::PackManifest manifest, PackContent content) {
  manifest = TRY(require_canonical("manifest", std::move(manifest)));
  if (manifest.manifest_digest.empty()) return refuse<kNonCanonicalWire>("manifest");
  if (manifest.manifest_digest != as_view(manifest_digest(manifest))) {
    return refuse<kManifestDigestMismatch>();
  }
  if (TRY(content.sort())) return refuse<kNonCanonicalWire>("records");
  TRY(content.check_references());
  CanonicalPack pack(std::move(manifest), std::move(content));
  TRY(pack.for_each_frame([](const auto&, auto) { return Result<>(); }));
  return pack;
}

Cid CanonicalPack::semantic_cid() const { return pack::semantic_cid(core()); }

Result<> CanonicalPack::for_each_frame(Visit visit) const {
  struct Kind {
    pb::PackFrameKind kind;
    std::string_view name;
    std::span<const PackItem> items;
    uint64_t taken = 0;
  };
  Kind kinds[] = {{pb::PackFrameKind::kRecords, "record frame record_count", records()},
                  {pb::PackFrameKind::kCitations, "citation frame record_count", citations()},
                  {pb::PackFrameKind::kEvidence, "evidence frame record_count", evidence()}};
  for (const pb::PackFrameDescriptor& frame : core().frames) {
    for (Kind& kind : kinds) {
      if (kind.kind != frame.kind) continue;
      const uint64_t count = frame.record_count;
      if (count == 0 || count > kind.items.size() - kind.taken) {
        return refuse<kManifestCountMismatch>(kind.name, kind.taken + count, kind.items.size());
      }
      const auto items = kind.items.subspan(kind.taken, count);
      if (frame.record_kind != record_kind(items)) {
        return refuse<kInvalidRecordKind>(frame.ordinal, std::to_underlying(frame.record_kind));
      }
      TRY(visit(frame, items));
      kind.taken += count;
    }
  }
  for (const Kind& kind : kinds) {
    if (kind.taken != kind.items.size()) {
      return refuse<kManifestCountMismatch>(kind.name, kind.taken, kind.items.size());
    }
  }
  return {};
}

Result<> CanonicalPack::validate_profile(const PackLimits& limits) const {
  TRY(scan_manifest(wire::encode(manifest_), core().frames.size(), limits));
  TRY(check_declarations(core(), limits));
  QuotaScan quotas(limits);
  for (const auto* items : {&records(), &citations(), &evidence()}) {
    for (const PackItem& item : *items) TRY(quotas.add(item.kind(), item.bytes()));
  }
  const uint64_t level = quotas.deepest_level() + kLevelsAroundRecord;
  if (level > wire::kMaxLevel) return fail(PackError::nesting_too_deep(level, wire::kMaxLevel));
  return {};
}

}  // namespace kelbrant::pack
