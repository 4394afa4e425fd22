#include "pack/format/reader.h"

#include <utility>

#include "base/hash/blake3.h"
#include "pack/format/manifest.h"

namespace kelbrant::pack {

using enum PackError::Kind;

Result<> PackReader::read_exact(std::string_view name, std::span<char> buffer) {
  const uint64_t end = TRY(add_declared("artifact_bytes", position_, buffer.size()));
  TRY(enforce_limit("artifact_bytes", end, limits_.max_artifact_bytes));
  const auto size = file_->read_at(position_, buffer);
  if (!size) return refuse<kIo>(name, size.error().message());
  if (*size < buffer.size()) return refuse<kTruncated>(name);
  position_ = end;
  return {};
}

Result<PackReader> PackReader::open(const File& file, const PackLimits& limits) {
  PackReader reader(file, limits);
  char bytes[FileHeader::kSize];
  TRY(reader.read_exact("header", bytes));
  if (!ByteView(bytes, sizeof bytes).starts_with(kMagic)) return refuse<kInvalidMagic>();
  const FileHeader header = FileHeader::decode(bytes);
  if (header.major != kFormatMajor || header.minor != kFormatMinor) {
    return refuse<kUnsupportedVersion>(header.major, header.minor);
  }
  if (header.flags != 0) return refuse<kUnsupportedFlags>(header.flags);
  TRY(enforce_limit("frame_count", header.frame_count, limits.max_frames));
  TRY(enforce_limit("manifest_length", header.manifest_length, limits.max_frame_bytes));
  reader.header_ = header;
  TRY(reader.read_manifest());
  return reader;
}

Result<> PackReader::read_manifest() {
  Bytes bytes(header_.manifest_length, '\0');
  TRY(read_exact("manifest", bytes));
  TRY(scan_manifest(bytes, header_.frame_count, limits_));
  Bytes scratch;
  manifest_ = TRY(decode_canonical<pb::PackManifest>("manifest", bytes, scratch));
  if (manifest_.manifest_digest.size() != 32) {
    return refuse<kInvalidDigestLength>("manifest.manifest_digest",
                                        manifest_.manifest_digest.size());
  }
  const pb::PackManifestCore& core = *manifest_.core;
  TRY(check_declarations(core, limits_));
  const uint64_t total =
      TRY(add_declared("total_uncompressed_bytes", core.total_uncompressed_bytes, bytes.size()));
  TRY(enforce_limit("total_uncompressed_bytes", total, limits_.effective_uncompressed_limit()));
  semantic_cid_ = pack::semantic_cid(core);
  uncompressed_total_ = bytes.size();
  return {};
}

Result<std::optional<DecodedFrame>> PackReader::next_frame() {
  if (frames_read_ == header_.frame_count) return std::nullopt;
  char bytes[FrameHeader::kSize];
  TRY(read_exact("frame_header", bytes));
  const FrameHeader header = FrameHeader::decode(bytes);
  const auto kind = static_cast<pb::PackFrameKind>(header.kind);
  if (kind > pb::PackFrameKind::kAttestations) {
    return refuse<kUnsupportedFrameKind>(header.ordinal, header.kind);
  }
  TRY(check_order(header));
  TRY(check_sizes(header));
  compressed_.resize(header.compressed_length);
  TRY(read_exact("compressed_payload", compressed_));

  DecodedFrame frame{.ordinal = header.ordinal, .kind = kind};
  frame.payload = TRY(decompressor_.decompress(
      header.ordinal, {compressed_.data(), compressed_.size()}, header.uncompressed_length));
  const ByteView payload(frame.payload.data(), frame.payload.size());
  if (header.digest != as_view(blake3(payload))) return refuse<kFrameDigestMismatch>(frame.ordinal);
  if (kind == pb::PackFrameKind::kAttestations) {
    TRY(scan_attestation(payload, limits_));
    Bytes scratch;
    frame.attestation = TRY(decode_canonical<pb::PackAttestation>("attestation", payload, scratch));
  } else {
    frame.items = TRY(split_payload(manifest_.core->frames[frames_read_], payload, quotas_));
  }
  ++frames_read_;
  return frame;
}

Result<> PackReader::check_order(const FrameHeader& frame) const {
  const auto& frames = manifest_.core->frames;
  const bool is_attestation = frame.kind == std::to_underlying(pb::PackFrameKind::kAttestations);
  if (frames_read_ < frames.size()) {
    if (is_attestation) {
      return refuse<kInvalidFrameOrder>("attestation appeared before all content frames");
    }
    if (frames_read_ > 0) {
      const uint64_t last = frames[frames_read_ - 1].ordinal;
      if (frame.ordinal == last) return refuse<kDuplicateFrameOrdinal>(last);
      if (frame.ordinal < last) {
        return refuse<kInvalidFrameOrder>("content ordinals are not monotonically increasing");
      }
    }
    const pb::PackFrameDescriptor& declared = frames[frames_read_];
    const auto differs = [&](std::string_view field) {
      return refuse<kFrameMetadataMismatch>(frame.ordinal, field);
    };
    if (frame.ordinal != declared.ordinal) return differs("ordinal");
    if (frame.kind != std::to_underlying(declared.kind)) return differs("kind");
    if (frame.uncompressed_length != declared.uncompressed_bytes) {
      return differs("uncompressed_length");
    }
    if (frame.digest != declared.digest) return differs("digest");
    return {};
  }
  if (!is_attestation) {
    return refuse<kInvalidFrameOrder>("content frame appeared after attestation frames began");
  }
  uint64_t expected = frames_read_ - frames.size();
  if (!frames.empty()) {
    expected = TRY(add_declared("attestation_ordinal", frames.back().ordinal, expected + 1));
  }
  if (frame.ordinal != expected) {
    return refuse<kInvalidFrameOrder>("attestation ordinals are not contiguous");
  }
  return {};
}

Result<> PackReader::check_sizes(const FrameHeader& frame) {
  const uint64_t plain = frame.uncompressed_length, compressed = frame.compressed_length;
  TRY(enforce_limit("uncompressed_length", plain, limits_.max_frame_bytes));
  TRY(enforce_limit("compressed_length", compressed, limits_.max_frame_bytes));
  const uint64_t ratio = limits_.max_compression_ratio;
  uint64_t most;
  if (!__builtin_mul_overflow(compressed, ratio, &most) && most < plain) {
    return fail(PackError::ratio_exceeded(frame.ordinal, plain, compressed, ratio));
  }
  uncompressed_total_ = TRY(add_declared("total_uncompressed_bytes", uncompressed_total_, plain));
  TRY(enforce_limit("total_uncompressed_bytes", uncompressed_total_,
                    limits_.effective_uncompressed_limit()));
  const uint64_t end = TRY(add_declared("artifact_bytes", position_, compressed));
  return enforce_limit("artifact_bytes", end, limits_.max_artifact_bytes);
}

Result<VerifiedArtifact> PackReader::finish() && {
  if (frames_read_ != header_.frame_count) {
    return refuse<kFrameCountMismatch>(header_.frame_count, frames_read_);
  }
  char bytes[FileFooter::kSize];
  TRY(read_exact("footer", bytes));
  const FileFooter footer = FileFooter::decode(bytes);
  if (footer.semantic_cid != semantic_cid_.to_bytes()) return refuse<kFooterCidMismatch>();
  if (manifest_.manifest_digest != as_view(manifest_digest(manifest_))) {
    return refuse<kManifestDigestMismatch>();
  }
  if (footer.manifest_digest != manifest_.manifest_digest) {
    return refuse<kFooterDigestMismatch>();
  }
  if (footer.content_frame_count != content_frames()) return refuse<kFooterCountMismatch>();
  char trailing;
  const auto more = file_->read_at(position_, {&trailing, 1});
  if (!more) return refuse<kIo>("trailing_byte", more.error().message());
  if (*more > 0) return refuse<kTrailingArtifactBytes>();
  return VerifiedArtifact{std::move(manifest_), std::move(semantic_cid_)};
}

Result<CanonicalPack> read_canonical_pack(const File& file, const PackLimits& limits) {
  PackReader reader = TRY(PackReader::open(file, limits));
  PackContent content;
  while (auto frame = TRY(reader.next_frame())) TRY(content.add(std::move(*frame)));
  VerifiedArtifact artifact = TRY(std::move(reader).finish());
  return CanonicalPack::from_wire(std::move(artifact.manifest), std::move(content));
}

}  // namespace kelbrant::pack
