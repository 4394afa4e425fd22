// The vocabulary of generated code; nothing else includes runtime/.
//
// A field is described by two things. Its C++ type gives its shape: plain, optional, list or map.
// Its form, one of the tags below, says how a single value of it looks on the wire. The writer,
// reader, checker and printer each have one function a shape and one a form.

#pragma once

#include <concepts>
#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

#include "wire/map.h"

namespace kelbrant::wire::runtime {

enum class WireType : uint8_t {
  kVarint,
  kSixtyFourBit,
  kLengthDelimited,
  kStartGroup,
  kEndGroup,
  kThirtyTwoBit,
};

struct Number {};  // an integer, boolean, enumeration or floating-point number
struct Text {};
struct Blob {};
struct Secret {};  // text or bytes, for the printer alone
struct Nested {};
template <typename KeyForm, typename ValueForm>
struct Entry {};  // of a map: a message with the key as field 1 and the value as field 2

template <typename Form>
concept Stringlike = std::same_as<Form, Text> || std::same_as<Form, Blob>;

template <typename Form, typename T>
inline constexpr WireType kWireTypeOf = !std::same_as<Form, Number> ? WireType::kLengthDelimited
                                        : std::same_as<T, float>    ? WireType::kThirtyTwoBit
                                        : std::same_as<T, double>   ? WireType::kSixtyFourBit
                                                                    : WireType::kVarint;

// What precedes every value on the wire.
constexpr uint32_t make_key(uint32_t number, WireType type) {
  return number << 3 | std::to_underlying(type);
}
constexpr uint32_t number_of(uint32_t key) { return key >> 3; }
constexpr WireType wire_type_of(uint32_t key) { return static_cast<WireType>(key & 7); }

// Lets the reader append entries as they come and restore the order afterwards.
struct MapAccess {
  template <typename K, typename V>
  static std::vector<std::pair<K, V>>& entries(Map<K, V>& map) {
    return map.entries_;
  }
  template <typename K, typename V>
  static void sort(Map<K, V>& map) {
    map.sort();
  }
};

}  // namespace kelbrant::wire::runtime
