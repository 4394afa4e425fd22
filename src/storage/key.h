// A row's key, held inline: making one allocates nothing unless a long term or name is part of it.
// It converts to the `ByteView` that transactions take. `keys.h` has the builders.

#pragma once

#include <array>
#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "base/bytes.h"
#include "storage/ids.h"

namespace kelbrant::storage {

// A text of any length, as callers write them, as a part of a key. Of a long one a key has only the
// beginning and a hash: tables keep whole keys in memory, the MANIFEST lists them, and merges write
// them again and again.
class KeyText {
 public:
  static constexpr size_t kLongest = 200;  // that stands in a key as it is

  explicit KeyText(ByteView text) : text_(text) {
    if (text.size() > kLongest) [[unlikely]]
      shorten();
  }

  ByteView view() const { return short_.empty() ? text_ : short_; }

 private:
  void shorten();

  ByteView text_;
  Bytes short_;
};

class Key {
 public:
  // The parts back to back: unsigned numbers and enumerations big-endian at their own width,
  // identifiers and byte strings as they are.
  template <typename... Parts>
  static Key of(const Parts&... parts) {
    return Key(std::in_place, field(parts)...);
  }

  ByteView view() const { return {size_ <= kInlineSize ? inline_.data() : long_.data(), size_}; }
  operator ByteView() const { return view(); }
  Bytes to_bytes() const { return Bytes(view()); }
  size_t size() const { return size_; }

  friend bool operator==(const Key& a, ByteView b) { return a.view() == b; }
  friend auto operator<=>(const Key& a, ByteView b) { return a.view() <=> b; }
  friend bool operator==(const Key& a, const Key& b) { return a.view() == b.view(); }
  friend auto operator<=>(const Key& a, const Key& b) { return a.view() <=> b.view(); }

 private:
  // Above the longest fixed key, 56 bytes, by enough for a posting of any ordinary word.
  static constexpr size_t kInlineSize = 88;

  template <typename... Fields>
  explicit Key(std::in_place_t, const Fields&... fields) : size_((fields.size() + ...)) {
    char* to = inline_.data();
    if (size_ > kInlineSize) [[unlikely]] {
      long_.resize(size_);
      to = long_.data();
    }
    ((to += ByteView(fields.data(), fields.size()).copy(to, fields.size())), ...);
  }

  static ByteView field(ByteView bytes) { return bytes; }
  static ByteView field(const Uuid16& uuid) { return uuid.view(); }
  static ByteView field(const KeyText& text) { return text.view(); }

  template <std::unsigned_integral T>
  static std::array<char, sizeof(T)> field(T number) {
    std::array<char, sizeof(T)> bytes;
    store_be(bytes.data(), number);
    return bytes;
  }

  template <typename T>
    requires std::is_enum_v<T>
  static auto field(T tag) {
    return field(std::to_underlying(tag));
  }

  size_t size_;
  std::array<char, kInlineSize> inline_;
  Bytes long_;
};

}  // namespace kelbrant::storage
