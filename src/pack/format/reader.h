// Reads pack files, which come from strangers, in one pass. Nothing is allocated, unpacked or
// decoded before its size is known to be within the limits, so no file costs more than those.
//
//   PackReader reader = TRY(PackReader::open(file, limits));
//   while (auto frame = TRY(reader.next_frame())) ...
//   VerifiedArtifact artifact = TRY(std::move(reader).finish());
//
// Only after `finish` is it known that the file is whole and has the name it claims. After an error
// the reader is of no more use.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/bytes.h"
#include "base/files/file.h"
#include "base/hash/cid.h"
#include "pack/format/canonical_pack.h"
#include "pack/format/compression.h"
#include "pack/format/container.h"
#include "pack/format/limits.h"
#include "pack/format/pack_error.h"
#include "pack/format/payload.h"
#include "pack/format/quota_scan.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

struct VerifiedArtifact {
  pb::PackManifest manifest;
  Cid semantic_cid;
};

class PackReader {
 public:
  // The file must outlive the reader.
  static Result<PackReader> open(const File& file, const PackLimits& limits);

  // Nothing after the last one. The content's frames come first, in the order of the manifest.
  Result<std::optional<DecodedFrame>> next_frame();

  Result<VerifiedArtifact> finish() &&;

  // As the file claims; `finish` verifies them.
  const pb::PackManifest& manifest() const { return manifest_; }
  const Cid& semantic_cid() const { return semantic_cid_; }

 private:
  PackReader(const File& file, const PackLimits& limits)
      : file_(&file), limits_(limits), decompressor_(limits), quotas_(limits) {}

  Result<> read_exact(std::string_view name, std::span<char> buffer);
  Result<> read_manifest();
  Result<> check_order(const FrameHeader& frame) const;
  Result<> check_sizes(const FrameHeader& frame);
  uint64_t content_frames() const { return manifest_.core->frames.size(); }

  const File* file_;
  PackLimits limits_;
  FrameDecompressor decompressor_;
  QuotaScan quotas_;
  Buffer compressed_;

  uint64_t position_ = 0;
  FileHeader header_;
  pb::PackManifest manifest_;
  Cid semantic_cid_;
  uint64_t uncompressed_total_ = 0;
  uint32_t frames_read_ = 0;
};

// Loads a whole pack. It takes hardly more memory than its payloads; attestations are dropped.
Result<CanonicalPack> read_canonical_pack(const File& file, const PackLimits& limits);

}  // namespace kelbrant::pack
