// Row values that are bare numbers instead of records: the frequencies, lengths and counts of the
// text index and of the learning statistics. Bytes after the numbers are ignored.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "base/bytes.h"

namespace kelbrant::storage::values {

struct Varint {
  uint64_t value = 0;
  size_t size = 0;  // in bytes

  bool operator==(const Varint&) const = default;
};

Bytes encode_varint(uint64_t value);

// The varint at the start. Of a tenth byte only the lowest bit counts.
std::optional<Varint> read_varint(ByteView bytes);

// The totals of one field of the text index.
struct Corpus {
  uint64_t doc_count = 0;
  uint64_t total_len = 0;

  bool operator==(const Corpus&) const = default;
};

Bytes encode_corpus(Corpus corpus);
std::optional<Corpus> decode_corpus(ByteView bytes);

}  // namespace kelbrant::storage::values
