#include "storage/values.h"

#include "base/varint.h"

namespace kelbrant::storage::values {

Bytes encode_varint(uint64_t value) {
  Bytes out;
  append_varint(out, value);
  return out;
}

std::optional<Varint> read_varint(ByteView bytes) {
  uint64_t value = 0;
  if (const char* end = load_varint(bytes.data(), bytes.data() + bytes.size(), value)) [[likely]] {
    return Varint{value, static_cast<size_t>(end - bytes.data())};
  }

  // `load_varint` refuses bits beyond the 64th; in a row they are dropped.
  char longest[kMaxVarintSize];
  if (bytes.copy(longest, kMaxVarintSize) != kMaxVarintSize) return std::nullopt;
  longest[kMaxVarintSize - 1] &= '\x81';
  if (!load_varint(longest, longest + kMaxVarintSize, value)) return std::nullopt;
  return Varint{value, kMaxVarintSize};
}

Bytes encode_corpus(Corpus corpus) {
  Bytes out = encode_varint(corpus.doc_count);
  append_varint(out, corpus.total_len);
  return out;
}

std::optional<Corpus> decode_corpus(ByteView bytes) {
  const auto doc_count = read_varint(bytes);
  if (!doc_count) return std::nullopt;
  const auto total_len = read_varint(bytes.substr(doc_count->size));
  if (!total_len) return std::nullopt;
  return Corpus{doc_count->value, total_len->value};
}

}  // namespace kelbrant::storage::values
