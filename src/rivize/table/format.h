// The fixed parts of table files, which writer and reader share: the frame around every block, the
// header of a spilled value, and the footer (see docs/table-format.md).

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "rivize/config.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

// The error for a table that does not follow the format.
std::unexpected<Error> corrupt_table();

// A stretch of a file.
struct Extent {
  uint64_t offset = 0;
  uint64_t size = 0;

  // Never overflows. `end` can, unless this has held.
  bool ends_by(uint64_t limit) const { return offset <= limit && size <= limit - offset; }
  uint64_t end() const { return offset + size; }
};

// Appends the frame of a block, compressed if that makes it shorter. `buffer` is scratch space.
Result<> append_frame(Bytes& out, Compression compression, ByteView raw, Bytes& buffer);

// Checks the frame at the start of the bytes and returns its raw block, from there or in `buffer`.
Result<ByteView> read_frame(ByteView framed, Bytes& buffer);

// Appends the record of a spilled value, likewise.
Result<> append_value_record(Bytes& out, Compression compression, ByteView value, Bytes& buffer);

// What precedes the stored bytes of a spilled value.
struct ValueHeader {
  static constexpr size_t kSize = 9;
  static constexpr size_t kOldSize = 4;  // the checksum alone

  // From the bytes of either size. The old form is never compressed.
  static ValueHeader decode(ByteView bytes, uint64_t value_size);

  // Checks the stored bytes and replaces the content of `value`.
  Result<> unpack(ByteView stored, uint64_t value_size, Bytes& value) const;

  uint32_t checksum = 0;
  Compression compression = Compression::kNone;
  uint64_t stored_size = 0;
};

// What the index holds of a data block.
struct IndexEntry {
  Bytes separator;  // at or after the block's last key, and not after the next block's first
  uint64_t seq = 0;
  Extent block;
};

void append_index_entries(Bytes& out, std::span<const IndexEntry> entries);

struct Footer {
  static constexpr size_t kSize = 64;

  static constexpr uint8_t kHasBloom = 0x01;
  static constexpr uint8_t kBtreeIndex = 0x02;
  static constexpr uint8_t kHasRestarts = 0x04;
  static constexpr uint8_t kFullValueHeaders = 0x08;
  static constexpr uint8_t kKnownFlags = kHasBloom | kBtreeIndex | kHasRestarts | kFullValueHeaders;

  void append_to(Bytes& out) const;
  static Result<Footer> decode(ByteView bytes);

  bool has(uint8_t flag) const { return (flags & flag) != 0; }

  Extent index;  // the flat index, or the root of the tree
  Extent bloom;
  uint64_t entries = 0;
  uint64_t max_seq = 0;
  uint8_t flags = 0;
};

}  // namespace kelbrant::rivize
