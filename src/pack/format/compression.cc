#include "pack/format/compression.h"

#include <algorithm>
#include <bit>

namespace kelbrant::pack {
namespace {

using enum PackError::Kind;

// With a flush after so many bytes, even zeros compress no better than 64 to 1.
constexpr size_t kShortInterval = 256;

// The base-two logarithm of the window that a payload of this size needs. A reader allows no larger
// window than the largest payload needs.
int window_log(uint64_t size) {
  return std::clamp<int>(std::bit_width(size - (size > 0 ? 1 : 0)), 10, 31);
}

}  // namespace

FrameCompressor::FrameCompressor(int level, const PackLimits& limits)
    : limits_(limits), zstd_(ZSTD_createCCtx(), ZSTD_freeCCtx) {
  INVARIANT(zstd_, "memory for a pack's compressor");
  ZSTD_CCtx_setParameter(zstd_.get(), ZSTD_c_compressionLevel, level);
  ZSTD_CCtx_setParameter(zstd_.get(), ZSTD_c_checksumFlag, 1);
}

Result<ByteView> FrameCompressor::compress(uint64_t ordinal, ByteView payload) {
  const uint64_t ratio = limits_.max_compression_ratio;
  const auto is_refused = [&](ByteView compressed) {
    uint64_t most;
    return !__builtin_mul_overflow(compressed.size(), ratio, &most) && most < payload.size();
  };
  // Readers refuse frames above the ratio as decompression bombs. If honest content compresses that
  // well, compress it worse.
  ByteView compressed = TRY(compress(ordinal, payload, payload.size()));
  if (is_refused(compressed)) compressed = TRY(compress(ordinal, payload, kShortInterval));
  if (is_refused(compressed)) {
    return fail(PackError::ratio_exceeded(ordinal, payload.size(), compressed.size(), ratio));
  }
  return compressed;
}

Result<ByteView> FrameCompressor::compress(uint64_t ordinal, ByteView payload,
                                           size_t flush_interval) {
  // Room for a payload that does not compress, with the heads of its blocks.
  const uint64_t limit = limits_.max_frame_bytes;
  const size_t room = std::min<uint64_t>(limit, payload.size() + payload.size() / 32 + 1024);
  if (out_.size() < room) out_.resize(room);
  ZSTD_outBuffer out{out_.data(), room, 0};
  ZSTD_CCtx_reset(zstd_.get(), ZSTD_reset_session_only);
  ZSTD_CCtx_setParameter(zstd_.get(), ZSTD_c_windowLog, window_log(payload.size()));

  const auto feed = [&](ByteView part, ZSTD_EndDirective until) -> Result<> {
    ZSTD_inBuffer in{part.data(), part.size(), 0};
    while (true) {
      const size_t left = ZSTD_compressStream2(zstd_.get(), &out, &in, until);
      if (ZSTD_isError(left)) return refuse<kZstd>(ordinal, ZSTD_getErrorName(left));
      if (in.pos == in.size && (until == ZSTD_e_continue || left == 0)) return {};
      if (out.pos == out.size) {
        return fail(PackError::limit_exceeded("compressed_length", limit + 1, limit));
      }
    }
  };
  const bool flushes = flush_interval < payload.size();
  while (!payload.empty()) {
    const ByteView part = payload.substr(0, flush_interval);
    TRY(feed(part, flushes ? ZSTD_e_flush : ZSTD_e_continue));
    payload.remove_prefix(part.size());
  }
  TRY(feed({}, ZSTD_e_end));
  return ByteView(out_.data(), out.pos);
}

FrameDecompressor::FrameDecompressor(const PackLimits& limits)
    : zstd_(ZSTD_createDCtx(), ZSTD_freeDCtx) {
  INVARIANT(zstd_, "memory for a pack's decompressor");
  ZSTD_DCtx_setParameter(zstd_.get(), ZSTD_d_windowLogMax, window_log(limits.max_frame_bytes));
}

Result<Buffer> FrameDecompressor::decompress(uint64_t ordinal, ByteView compressed, uint64_t size) {
  // Without this check, zstd would skip a frame without content, or read one of an old format.
  if (compressed.size() < sizeof(uint32_t) ||
      load_le<uint32_t>(compressed.data()) != ZSTD_MAGICNUMBER) {
    return refuse<kZstd>(ordinal, "Unknown frame descriptor");
  }
  Buffer payload(size);
  char surplus[16];
  ZSTD_inBuffer in{compressed.data(), compressed.size(), 0};
  ZSTD_outBuffer out{payload.data(), payload.size(), 0};
  ZSTD_outBuffer beyond{surplus, sizeof surplus, 0};
  ZSTD_DCtx_reset(zstd_.get(), ZSTD_reset_session_only);
  for (size_t left = 1; left != 0;) {
    ZSTD_outBuffer& to = out.pos < out.size ? out : beyond;
    const size_t read = in.pos, written = to.pos;
    left = ZSTD_decompressStream(zstd_.get(), &to, &in);
    if (ZSTD_isError(left)) return refuse<kZstd>(ordinal, ZSTD_getErrorName(left));
    TRY(enforce_limit("decompressed_frame_bytes", out.pos + beyond.pos, size));
    if (left != 0 && in.pos == read && to.pos == written) {
      return refuse<kZstd>(ordinal, "incomplete frame");
    }
  }
  if (in.pos != in.size) return refuse<kTrailingFrameBytes>(ordinal);
  if (out.pos != size) {
    return refuse<kFrameMetadataMismatch>(ordinal, "observed_uncompressed_length");
  }
  return payload;
}

}  // namespace kelbrant::pack
