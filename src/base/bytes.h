// Byte strings, and fixed-width integers inside them.
//
// Bytes are held in the standard string types: short ones need no allocation, and they compare as
// unsigned bytes, which is the order of keys. The aliases say that the content is not text.

#pragma once

#include <array>
#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace kelbrant {

static_assert(std::endian::native == std::endian::little, "only little-endian hosts are supported");

using Bytes = std::string;
using ByteView = std::string_view;

template <size_t N>
ByteView as_view(const std::array<uint8_t, N>& bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), N};
}

// The loads and stores touch sizeof(T) bytes at any alignment; the caller has checked the length.

template <std::integral T>
T load_le(const void* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <std::integral T>
T load_be(const void* from) {
  return std::byteswap(load_le<T>(from));
}

template <std::integral T>
void store_le(void* to, T value) {
  std::memcpy(to, &value, sizeof value);
}

template <std::integral T>
void store_be(void* to, T value) {
  store_le(to, std::byteswap(value));
}

template <std::integral T>
void append_le(Bytes& out, T value) {
  out.append(reinterpret_cast<const char*>(&value), sizeof value);
}

template <std::integral T>
void append_be(Bytes& out, T value) {
  append_le(out, std::byteswap(value));
}

}  // namespace kelbrant
