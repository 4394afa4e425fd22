#include "rivize/table/compression.h"

#include <limits>
#include <memory>

#include <fmt/core.h>
#include <libdeflate.h>
#include <lz4.h>
#include <snappy.h>
#include <zstd.h>

namespace kelbrant::rivize {
namespace {

constexpr int kZstdLevel = 3;
constexpr int kDeflateLevel = 6;

std::unexpected<Error> codec_error(std::string_view operation, std::string_view reason) {
  return fail(Error(Error::Kind::kCorruption, fmt::format("{}: {}", operation, reason)));
}

// Creating a codec's state costs more than a block, so each thread keeps one.
template <auto make, auto destroy, auto... arguments>
auto* thread_state() {
  using State = std::remove_pointer_t<decltype(make(arguments...))>;
  thread_local const std::unique_ptr<State, decltype(destroy)> state(make(arguments...), destroy);
  INVARIANT(state != nullptr, "there is memory for a codec");
  return state.get();
}

// The size of the compressed bytes in `out`; 0 if the codec cannot shorten them.
Result<size_t> compress_into(Compression compression, ByteView raw, Bytes& out) {
  switch (compression) {
    case Compression::kNone:
      return 0;
    case Compression::kSnappy:
      return snappy::Compress(raw.data(), raw.size(), &out);
    case Compression::kLz4:
    case Compression::kLz4Fast:
      if (raw.size() > LZ4_MAX_INPUT_SIZE) return 0;
      out.resize(LZ4_compressBound(raw.size()));
      return LZ4_compress_default(raw.data(), out.data(), raw.size(), out.size());
    case Compression::kZstd: {
      out.resize(ZSTD_compressBound(raw.size()));
      const size_t size =
          ZSTD_compressCCtx(thread_state<ZSTD_createCCtx, ZSTD_freeCCtx>(), out.data(), out.size(),
                            raw.data(), raw.size(), kZstdLevel);
      if (ZSTD_isError(size)) return codec_error("zstd compress", ZSTD_getErrorName(size));
      return size;
    }
    case Compression::kDeflate:
      out.resize(raw.size());
      return libdeflate_deflate_compress(
          thread_state<libdeflate_alloc_compressor, libdeflate_free_compressor, kDeflateLevel>(),
          raw.data(), raw.size(), out.data(), out.size());
  }
  fatal("a family's compression was validated");
}

// Whether the format allows these bytes to expand to that size.
bool can_reach(Stored stored, uint64_t raw_size) {
  const uint64_t size = stored.bytes.size();
  switch (stored.compression) {
    case Compression::kNone:
      return raw_size == size;
    case Compression::kSnappy:
      return raw_size <= size * 22;
    case Compression::kLz4:
    case Compression::kLz4Fast:
      return raw_size <= size * 255 && std::max(raw_size, size) <= std::numeric_limits<int>::max();
    case Compression::kZstd: {
      const uint64_t declared = ZSTD_getFrameContentSize(stored.bytes.data(), size);
      const bool undeclared =
          declared == ZSTD_CONTENTSIZE_UNKNOWN || declared == ZSTD_CONTENTSIZE_ERROR;
      return raw_size <= size * (ZSTD_BLOCKSIZE_MAX / 4) && (undeclared || declared == raw_size);
    }
    case Compression::kDeflate:
      return raw_size <= size * 1032;
  }
  return false;
}

// The size that the bytes expand to. Unless that is the size of `out`, its content is undefined.
Result<size_t> decompress_into(Compression compression, ByteView in, Bytes& out) {
  switch (compression) {
    case Compression::kNone:
      return in.copy(out.data(), out.size());
    case Compression::kSnappy: {
      size_t size = 0;
      if (!snappy::GetUncompressedLength(in.data(), in.size(), &size) ||
          (size == out.size() && !snappy::RawUncompress(in.data(), in.size(), out.data()))) {
        return codec_error("snappy decompress", "corrupt input");
      }
      return size;
    }
    case Compression::kLz4:
    case Compression::kLz4Fast: {
      const int size = LZ4_decompress_safe(in.data(), out.data(), in.size(), out.size());
      if (size < 0) return codec_error("lz4 decompress", "corrupt input or output too small");
      return size;
    }
    case Compression::kZstd: {
      const size_t size = ZSTD_decompressDCtx(thread_state<ZSTD_createDCtx, ZSTD_freeDCtx>(),
                                              out.data(), out.size(), in.data(), in.size());
      if (ZSTD_isError(size)) return codec_error("zstd decompress", ZSTD_getErrorName(size));
      return size;
    }
    case Compression::kDeflate: {
      size_t size = 0;
      const libdeflate_result result = libdeflate_deflate_decompress(
          thread_state<libdeflate_alloc_decompressor, libdeflate_free_decompressor>(), in.data(),
          in.size(), out.data(), out.size(), &size);
      if (result == LIBDEFLATE_BAD_DATA) return fail(IoError::other("corrupt deflate stream"));
      return result == LIBDEFLATE_SUCCESS ? size : out.size() + 1;
    }
  }
  fatal("an unknown compression reaches no size");
}

}  // namespace

Result<Stored> compress(Compression compression, ByteView raw, Bytes& buffer) {
  const size_t size = TRY(compress_into(compression, raw, buffer));
  if (size == 0 || size >= raw.size()) return Stored{Compression::kNone, raw};
  return Stored{compression, ByteView(buffer.data(), size)};
}

Result<bool> decompress(Stored stored, uint64_t raw_size, Bytes& raw) {
  if (!can_reach(stored, raw_size)) return false;
  raw.resize(raw_size);
  return TRY(decompress_into(stored.compression, stored.bytes, raw)) == raw_size;
}

}  // namespace kelbrant::rivize
