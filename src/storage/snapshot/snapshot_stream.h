// The bytes of a snapshot: rows in one zstd stream. Private to snapshot/; see docs/snapshot.md.

#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string_view>

#include <zstd.h>

#include "base/bytes.h"
#include "base/files/file.h"
#include "base/function_ref.h"
#include "base/result.h"
#include "storage/families.h"

namespace kelbrant::storage {

struct SnapshotRow {
  Cf family;
  ByteView key;
  ByteView value;
};

class SnapshotWriter {
 public:
  // Takes the next piece of the stream. It outlives the writer.
  using Sink = FunctionRef<IoResult<>(ByteView)>;

  explicit SnapshotWriter(Sink sink);

  IoResult<> add(const SnapshotRow& row);
  IoResult<> finish() { return compress(ZSTD_e_end); }

 private:
  IoResult<> compress(ZSTD_EndDirective directive);

  Sink sink_;
  std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> zstd_;
  bool has_begun_ = false;
  Bytes plain_;
  Bytes compressed_;
};

// Trusts nothing in the stream: it takes memory as bytes arrive, never for an announced length.
class SnapshotReader {
 public:
  // Gives the next piece of the stream, which holds until the next call; an empty one at the end.
  // It outlives the reader.
  using Source = FunctionRef<IoResult<ByteView>()>;

  explicit SnapshotReader(Source source);

  // The views hold until the next call. Nothing at the end of a whole stream.
  Result<std::optional<SnapshotRow>> next();

 private:
  // Reads all of the key or value whose length is at `offset` in the row, and returns that length.
  Result<size_t> read_len_prefixed(size_t offset, std::string_view part, size_t limit);

  // False if the stream ends before so many bytes are unread.
  IoResult<bool> fill(size_t size);
  IoResult<bool> decompress_more();

  ByteView unread() const { return ByteView(plain_).substr(position_); }

  Source source_;
  std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> zstd_;
  ZSTD_inBuffer input_{};
  bool frame_ended_ = false;
  Bytes plain_;
  size_t position_ = 0;
};

}  // namespace kelbrant::storage
