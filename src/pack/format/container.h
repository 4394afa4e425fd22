// The fixed parts of a pack file. docs/pack-format.md shows how they lie.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant::pack {

inline constexpr std::string_view kMagic("KELBAPK\0", 8);
inline constexpr uint16_t kFormatMajor = 1;
inline constexpr uint16_t kFormatMinor = 0;

struct FileHeader {
  static constexpr size_t kSize = 28;

  void encode(Bytes& out) const {
    out += kMagic;
    append_be(out, major);
    append_be(out, minor);
    append_be(out, flags);
    append_be(out, manifest_length);
    append_be(out, frame_count);
  }

  // The caller has checked the magic.
  static FileHeader decode(const char* from) {
    return {load_be<uint16_t>(from + 8), load_be<uint16_t>(from + 10), load_be<uint32_t>(from + 12),
            load_be<uint64_t>(from + 16), load_be<uint32_t>(from + 24)};
  }

  uint16_t major = kFormatMajor;
  uint16_t minor = kFormatMinor;
  uint32_t flags = 0;
  uint64_t manifest_length = 0;
  uint32_t frame_count = 0;
};

struct FrameHeader {
  static constexpr size_t kSize = 57;

  void encode(Bytes& out) const {
    out += static_cast<char>(kind);
    append_be(out, ordinal);
    append_be(out, uncompressed_length);
    append_be(out, compressed_length);
    out += digest;
  }

  static FrameHeader decode(const char* from) {
    return {static_cast<uint8_t>(*from), load_be<uint64_t>(from + 1), load_be<uint64_t>(from + 9),
            load_be<uint64_t>(from + 17), Bytes(from + 25, 32)};
  }

  uint8_t kind = 0;
  uint64_t ordinal = 0;
  uint64_t uncompressed_length = 0;
  uint64_t compressed_length = 0;
  Bytes digest;
};

struct FileFooter {
  static constexpr size_t kSize = 72;

  void encode(Bytes& out) const {
    out += manifest_digest;
    out += semantic_cid;
    append_be(out, content_frame_count);
  }

  static FileFooter decode(const char* from) {
    return {Bytes(from, 32), Bytes(from + 32, 36), load_be<uint32_t>(from + 68)};
  }

  Bytes manifest_digest;
  Bytes semantic_cid;
  uint32_t content_frame_count = 0;
};

}  // namespace kelbrant::pack
