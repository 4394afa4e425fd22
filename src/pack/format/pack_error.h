// Everything that can be wrong with a pack. Each kind has one text, and callers answer by kind.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "base/text/text.h"

namespace kelbrant::pack {

class PackError {
 public:
  enum Kind : uint8_t {
    kIo,
    kTruncated,
    kInvalidMagic,
    kUnsupportedVersion,
    kUnsupportedFlags,
    kDeclaredSizeOverflow,
    kInvalidFrameOrder,
    kDuplicateFrameOrdinal,
    kFrameMetadataMismatch,
    kFrameDigestMismatch,
    kCompressionRatioExceeded,
    kZstd,
    kTrailingFrameBytes,
    kFooterCidMismatch,
    kFooterDigestMismatch,
    kFooterCountMismatch,
    kTrailingArtifactBytes,
    kFrameCountMismatch,
    kUnsupportedBatchFormat,
    kBatchCountMismatch,
    kEmptyBatchEntry,
    kValueNestingTooDeep,
    kProtobufDecode,
    kNonCanonicalWire,
    kMissingManifestCore,
    kNotNfcNormalized,
    kDuplicate,
    kInvalidLocalIdLength,
    kInvalidDigestLength,
    kNonFiniteFloat,
    kMissingPropertyValue,
    kMissingValueKind,
    kNonCanonicalNull,
    kDanglingEdgeEndpoint,
    kDanglingCitation,
    kEvidenceDigestMismatch,
    kForbiddenLabel,
    kInvalidSemanticVersion,
    kInvalidSpdxExpression,
    kInvalidManifestField,
    kManifestCountMismatch,
    kUncompressedTotalMismatch,
    kProfileLimitExceeded,
    kManifestDigestMismatch,
    kUnsupportedFrameKind,
    kInvalidRecordKind,
    kUnsupportedContentPolicy,
    kUnsupportedFeature,
  };
  static constexpr size_t kKinds = kUnsupportedFeature + 1;

  // The arguments fill the places of the kind's text, in order.
  template <Kind kind, typename... Args>
  static PackError of(const Args&... args) {
    return PackError(kind, fmt::format(kTexts[kind], args...));
  }

  static PackError limit_exceeded(std::string_view quantity, uint64_t observed, uint64_t limit) {
    PackError error = of<kProfileLimitExceeded>(quantity, observed, limit);
    error.observed_ = observed;
    error.limit_ = limit;
    return error;
  }

  static PackError ratio_exceeded(uint64_t frame, uint64_t plain, uint64_t compressed,
                                  uint64_t limit) {
    PackError error = of<kCompressionRatioExceeded>(frame, plain, compressed, limit);
    error.observed_ = plain;
    error.limit_ = limit;
    return error;
  }

  static PackError nesting_too_deep(uint64_t observed, uint64_t limit) {
    PackError error = of<kValueNestingTooDeep>(observed, limit);
    error.observed_ = observed;
    error.limit_ = limit;
    return error;
  }

  // For kDanglingEdgeEndpoint and kDanglingCitation.
  template <Kind kind>
  static PackError dangling(ByteView local_id) {
    PackError error = of<kind>(byte_list(local_id));
    error.local_id_ = local_id;
    return error;
  }

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

  // For an exceeded limit, the observed value and the limit; otherwise 0. For an exceeded
  // compression ratio, the frame's uncompressed size and the highest ratio.
  uint64_t observed() const { return observed_; }
  uint64_t limit() const { return limit_; }

  // The id that names nothing in the pack; otherwise empty.
  const Bytes& local_id() const { return local_id_; }

  operator Error() const {
    return {kind_ == kIo ? Error::kStorage : Error::kInvalidArgument, message_};
  }

 private:
  static constexpr std::array<std::string_view, kKinds> kTexts = {
      "I/O failure while reading or writing {}: {}",
      "truncated Radizezur structure while reading {}",
      "invalid Radizezur container magic",
      "unsupported Radizezur container version {}.{}",
      "unsupported non-zero Radizezur V1 flags {:#x}",
      "declared {} cannot be represented or added safely",
      "invalid frame order: {}",
      "content frame ordinal {} is duplicated",
      "frame {} metadata field {} disagrees with the manifest",
      "frame {} digest does not match its uncompressed payload",
      "frame {} compression ratio exceeds the limit: {} / {} > {}",
      "zstd failure in frame {}: {}",
      "frame {} contains bytes after its first independent zstd stream",
      "footer field semantic_cid does not repeat the validated container value",
      "footer field manifest_digest does not repeat the validated container value",
      "footer field content_frame_count does not repeat the validated container value",
      "artifact has bytes after its footer",
      "reader finish expected {} frames but observed {}",
      "frame {} uses unsupported batch format {}",
      "frame {} declares {} batched records but its envelope contains {}",
      "record batch frame {} entry {} has no node or edge",
      "property value nesting exceeds the limit: observed {}, limit {}",
      "failed to decode canonical protobuf field {}: {}",
      "protobuf field {} is not in canonical wire form",
      "the pack manifest has no core",
      "{} is not NFC-normalized",
      "{} contains a duplicate {}",
      "{} local ID must be exactly 16 bytes, got {}",
      "digest field {} must be exactly 32 bytes, got {}",
      "floating property values must be finite",
      "property {} has no value",
      "property value has no kind",
      "null property values must use true as the canonical marker",
      "edge endpoint does not name a node in this pack: {}",
      "citation reference does not name a citation in this pack: {}",
      "evidence digest does not match its source bytes",
      "label {} is forbidden by the refined-v1 profile",
      "invalid semantic version {}: {}",
      "invalid SPDX expression {}: {}",
      "manifest field {} is invalid: {}",
      "manifest count {} is {}, but canonical input contains {}",
      "manifest total_uncompressed_bytes is {}, but frames declare {}",
      "{} exceeds profile limit: observed {}, limit {}",
      "manifest digest does not match canonical core and transport hints",
      "frame {} has an unsupported kind {}",
      "record frame {} has an invalid record kind {}",
      "unsupported Radizezur V1 content policy profile {}",
      "unsupported baseline Radizezur V1 feature {}",
  };

  PackError(Kind kind, std::string message) : kind_(kind), message_(std::move(message)) {}

  Kind kind_;
  std::string message_;
  uint64_t observed_ = 0;
  uint64_t limit_ = 0;
  Bytes local_id_;
};

template <typename T = void>
using Result = kelbrant::Result<T, PackError>;

// The failure of any `Result`: `return refuse<PackError::kTruncated>("header")`.
template <PackError::Kind kind, typename... Args>
std::unexpected<PackError> refuse(const Args&... args) {
  return fail(PackError::of<kind>(args...));
}

}  // namespace kelbrant::pack
