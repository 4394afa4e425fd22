// Takes stored bytes apart without ever reading past their end. The first field that is cut off or
// malformed spoils the reader: from then on every field is zero or empty, so a decoder needs to ask
// `ok` only in its loops and at its end.

#pragma once

#include <concepts>
#include <cstdint>

#include "base/bytes.h"
#include "base/varint.h"

namespace kelbrant::rivize {

class ByteReader {
 public:
  explicit ByteReader(ByteView bytes) : rest_(bytes) {}

  bool ok() const { return ok_; }
  ByteView rest() const { return rest_; }

  // For a field whose value makes no sense.
  void spoil() {
    ok_ = false;
    rest_ = {};
  }

  ByteView take(uint64_t size) {
    if (size > rest_.size()) spoil();
    const ByteView taken = rest_.substr(0, size);
    rest_.remove_prefix(taken.size());
    return taken;
  }

  // Takes these bytes if they come next.
  bool take_tag(ByteView tag) {
    if (!rest_.starts_with(tag)) return false;
    rest_.remove_prefix(tag.size());
    return true;
  }

  // Little-endian.
  template <std::integral T>
  T fixed() {
    const ByteView bytes = take(sizeof(T));
    return bytes.size() == sizeof(T) ? load_le<T>(bytes.data()) : 0;
  }

  uint64_t varint() {
    uint64_t value = 0;
    if (const char* end = load_varint(rest_.data(), rest_.data() + rest_.size(), value)) {
      rest_.remove_prefix(end - rest_.data());
    } else {
      spoil();
    }
    return value;
  }

  // What `append_sized` wrote.
  ByteView sized() { return take(varint()); }

 private:
  ByteView rest_;
  bool ok_ = true;
};

inline void append_sized(Bytes& out, ByteView bytes) {
  append_varint(out, bytes.size());
  out.append(bytes);
}

}  // namespace kelbrant::rivize
