#include "pack/format/writer.h"

#include <string_view>
#include <utility>
#include <vector>

#include "base/hash/blake3.h"
#include "pack/format/compression.h"
#include "pack/format/container.h"
#include "pack/format/payload.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using enum PackError::Kind;

Result<uint32_t> count32(std::string_view name, uint64_t count) {
  if (count > UINT32_MAX) return refuse<kDeclaredSizeOverflow>(name);
  return static_cast<uint32_t>(count);
}

// All that can be known of the file before its payloads are compressed.
struct Plan {
  static Result<Plan> make(const CanonicalPack& pack,
                           std::span<const pb::PackAttestation> attestations,
                           const PackLimits& limits) {
    TRY(pack.validate_profile(limits));
    Plan plan;
    plan.content_frames = TRY(count32("content_frame_count", pack.core().frames.size()));
    TRY(count32("attestation_count", attestations.size()));
    plan.frames = TRY(count32("frame_count", plan.content_frames + attestations.size()));
    TRY(enforce_limit("frame_count", plan.frames, limits.max_frames));

    if (plan.content_frames > 0) {
      plan.first_attestation = TRY(add_declared(
          "attestation_ordinal", pack.core().frames.back().ordinal, attestations.empty() ? 0 : 1));
    }
    TRY(add_declared("attestation_ordinal", plan.first_attestation, attestations.size()));

    plan.manifest = wire::encode(pack.manifest());
    TRY(enforce_limit("manifest_length", plan.manifest.size(), limits.max_frame_bytes));
    uint64_t total = plan.manifest.size();
    const auto add = [&](uint64_t size) -> Result<> {
      total = TRY(add_declared("total_uncompressed_bytes", total, size));
      return enforce_limit("total_uncompressed_bytes", total,
                           limits.effective_uncompressed_limit());
    };
    TRY(add(pack.core().total_uncompressed_bytes));
    for (const pb::PackAttestation& attestation : attestations) {
      if (const auto report = wire::check(attestation); !report.readable()) {
        return refuse<kProtobufDecode>("attestation", report.message());
      }
      TRY(enforce_limit("text_bytes", attestation.author_did.size(), limits.max_text_bytes));
      plan.attestations.push_back(wire::encode(attestation));
      const uint64_t size = plan.attestations.back().size();
      TRY(enforce_limit("attestation_payload", size, limits.max_frame_bytes));
      TRY(add(size));
    }
    return plan;
  }

  uint32_t content_frames = 0;
  uint32_t frames = 0;
  uint64_t first_attestation = 0;
  Bytes manifest;
  std::vector<Bytes> attestations;
};

class Output {
 public:
  Output(File& file, const PackLimits& limits, int level)
      : file_(file), limits_(limits), compressor_(level, limits) {}

  Result<> write(std::string_view name, ByteView bytes) {
    const uint64_t end = TRY(add_declared("artifact_bytes", position_, bytes.size()));
    TRY(enforce_limit("artifact_bytes", end, limits_.max_artifact_bytes));
    if (auto written = file_.write_at(position_, bytes); !written) {
      return refuse<kIo>(name, written.error().message());
    }
    position_ = end;
    return {};
  }

  Result<> write_frame(pb::PackFrameKind kind, uint64_t ordinal, ByteView payload,
                       const Blake3Digest& digest) {
    const ByteView compressed = TRY(compressor_.compress(ordinal, payload));
    Bytes header;
    FrameHeader{.kind = static_cast<uint8_t>(std::to_underlying(kind)),
                .ordinal = ordinal,
                .uncompressed_length = payload.size(),
                .compressed_length = compressed.size(),
                .digest = Bytes(as_view(digest))}
        .encode(header);
    TRY(write("frame_header", header));
    return write("compressed_payload", compressed);
  }

 private:
  File& file_;
  const PackLimits& limits_;
  FrameCompressor compressor_;
  uint64_t position_ = 0;
};

Result<> write_all(Output& out, const CanonicalPack& pack, const Plan& plan) {
  Bytes header;
  FileHeader{.manifest_length = plan.manifest.size(), .frame_count = plan.frames}.encode(header);
  TRY(out.write("header", header));
  TRY(out.write("manifest", plan.manifest));

  Bytes payload;
  TRY(pack.for_each_frame(
      [&](const pb::PackFrameDescriptor& frame, std::span<const PackItem> items) -> Result<> {
        payload.clear();
        append_payload(items, payload);
        if (payload.size() != frame.uncompressed_bytes) {
          return refuse<kFrameMetadataMismatch>(frame.ordinal, "uncompressed_length");
        }
        const Blake3Digest digest = blake3(payload);
        if (frame.digest != as_view(digest)) return refuse<kFrameDigestMismatch>(frame.ordinal);
        return out.write_frame(frame.kind, frame.ordinal, payload, digest);
      }));
  uint64_t ordinal = plan.first_attestation;
  for (const Bytes& attestation : plan.attestations) {
    TRY(out.write_frame(pb::PackFrameKind::kAttestations, ordinal++, attestation,
                        blake3(attestation)));
  }

  Bytes footer;
  FileFooter{.manifest_digest = pack.manifest().manifest_digest,
             .semantic_cid = pack.semantic_cid().to_bytes(),
             .content_frame_count = plan.content_frames}
      .encode(footer);
  return out.write("footer", footer);
}

}  // namespace

Result<std::unique_ptr<File>> PackWriter::write_pack(
    const std::string& path, const CanonicalPack& pack,
    std::span<const pb::PackAttestation> attestations) const {
  const Plan plan = TRY(Plan::make(pack, attestations, limits_));
  auto file = files_.open(path, OpenMode::kReplace);
  if (!file) return refuse<kIo>("header", file.error().message());
  Output out(**file, limits_, level_);
  if (auto written = write_all(out, pack, plan); !written) {
    file->reset();
    // If this fails, too, the file is left to the cleanup of its directory.
    (void)files_.remove(path);
    return fail(std::move(written).error());
  }
  return std::move(*file);
}

}  // namespace kelbrant::pack
