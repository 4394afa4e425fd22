// Compresses payloads into zstd frames, and back. One object serves all frames of a file.

#pragma once

#include <cstdint>
#include <memory>

#include <zstd.h>

#include "base/bytes.h"
#include "pack/format/item.h"
#include "pack/format/limits.h"
#include "pack/format/pack_error.h"

namespace kelbrant::pack {

class FrameCompressor {
 public:
  FrameCompressor(int level, const PackLimits& limits);

  // The result is valid until the next call. The ordinal names the frame in errors.
  Result<ByteView> compress(uint64_t ordinal, ByteView payload);

 private:
  Result<ByteView> compress(uint64_t ordinal, ByteView payload, size_t flush_interval);

  const PackLimits limits_;
  std::unique_ptr<ZSTD_CCtx, size_t (*)(ZSTD_CCtx*)> zstd_;
  Buffer out_;
};

class FrameDecompressor {
 public:
  explicit FrameDecompressor(const PackLimits& limits);

  // `compressed` must be one zstd frame with exactly `size` bytes of content. Malformed input costs
  // no more than valid input.
  Result<Buffer> decompress(uint64_t ordinal, ByteView compressed, uint64_t size);

 private:
  std::unique_ptr<ZSTD_DCtx, size_t (*)(ZSTD_DCtx*)> zstd_;
};

}  // namespace kelbrant::pack
