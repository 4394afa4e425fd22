#include "rivize/table/format.h"

#include <limits>

#include <fmt/core.h>

#include "base/hash/hash.h"
#include "rivize/common/byte_reader.h"
#include "rivize/table/compression.h"

namespace kelbrant::rivize {
namespace {

constexpr uint64_t kTableMagic = 0x5645534B53535431;                    // "VESKSST1"
constexpr uint64_t kMaxRawSize = std::numeric_limits<uint32_t>::max();  // of a block or value

std::unexpected<Error> corruption(std::string text) {
  return fail(Error(Error::Kind::kCorruption, std::move(text)));
}

Result<Stored> pack(Compression compression, ByteView raw, Bytes& buffer) {
  if (raw.size() > kMaxRawSize) {
    return fail(Error(Error::Kind::kTooLarge, "a block or value of 4 GiB or more"));
  }
  return compress(compression, raw, buffer);
}

}  // namespace

std::unexpected<Error> corrupt_table() { return corruption("sst: corruption detected"); }

Result<> append_frame(Bytes& out, Compression compression, ByteView raw, Bytes& buffer) {
  const Stored stored = TRY(pack(compression, raw, buffer));
  append_le(out, static_cast<uint8_t>(stored.compression));
  append_le<uint32_t>(out, stored.bytes.size());
  append_le<uint32_t>(out, raw.size());
  append_le(out, crc32(stored.bytes));
  out.append(stored.bytes);
  return {};
}

Result<ByteView> read_frame(ByteView framed, Bytes& buffer) {
  ByteReader in(framed);
  const auto compression = static_cast<Compression>(in.fixed<uint8_t>());
  const auto stored_size = in.fixed<uint32_t>();
  const auto raw_size = in.fixed<uint32_t>();
  const auto checksum = in.fixed<uint32_t>();
  if (!in.ok()) return corruption("block: short header");
  if (!is_known(compression)) {
    return corruption(fmt::format("block: bad algorithm {}", static_cast<int>(compression)));
  }
  const ByteView stored = in.take(stored_size);
  if (!in.ok()) return corruption("block: truncated payload");
  if (crc32(stored) != checksum) return corruption("block: checksum mismatch");
  if (compression == Compression::kNone && raw_size == stored_size) return stored;
  if (!TRY(decompress({compression, stored}, raw_size, buffer))) {
    return corruption("block: raw length mismatch");
  }
  return ByteView(buffer);
}

Result<> append_value_record(Bytes& out, Compression compression, ByteView value, Bytes& buffer) {
  const Stored stored = TRY(pack(compression, value, buffer));
  append_le(out, crc32(stored.bytes));
  append_le(out, static_cast<uint8_t>(stored.compression));
  append_le<uint32_t>(out, stored.bytes.size());
  out.append(stored.bytes);
  return {};
}

ValueHeader ValueHeader::decode(ByteView bytes, uint64_t value_size) {
  ByteReader in(bytes);
  ValueHeader header{.checksum = in.fixed<uint32_t>(), .stored_size = value_size};
  if (bytes.size() == kSize) {
    header.compression = static_cast<Compression>(in.fixed<uint8_t>());
    header.stored_size = in.fixed<uint32_t>();
  }
  return header;
}

Result<> ValueHeader::unpack(ByteView stored, uint64_t value_size, Bytes& value) const {
  if (!is_known(compression) || crc32(stored) != checksum) return corrupt_table();
  if (compression != Compression::kNone && value_size > kMaxRawSize) return corrupt_table();
  if (!TRY(decompress({compression, stored}, value_size, value))) return corrupt_table();
  return {};
}

void append_index_entries(Bytes& out, std::span<const IndexEntry> entries) {
  append_varint(out, entries.size());
  for (const auto& [separator, seq, block] : entries) {
    append_sized(out, separator);
    append_varint(out, seq);
    append_varint(out, block.offset);
    append_varint(out, block.size);
  }
}

void Footer::append_to(Bytes& out) const {
  for (const uint64_t word : {index.offset, index.size, bloom.offset, bloom.size, entries, max_seq,
                              uint64_t{flags}, kTableMagic}) {
    append_le(out, word);
  }
}

Result<Footer> Footer::decode(ByteView bytes) {
  ByteReader in(bytes);
  Footer footer;
  for (uint64_t* word : {&footer.index.offset, &footer.index.size, &footer.bloom.offset,
                         &footer.bloom.size, &footer.entries, &footer.max_seq}) {
    *word = in.fixed<uint64_t>();
  }
  const auto flags = in.fixed<uint64_t>();
  if (in.fixed<uint64_t>() != kTableMagic || (flags & ~uint64_t{kKnownFlags})) {
    return corrupt_table();
  }
  footer.flags = static_cast<uint8_t>(flags);
  return footer;
}

}  // namespace kelbrant::rivize
