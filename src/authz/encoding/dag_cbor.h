// DAG-CBOR, the encoding of signed tokens: CBOR in which every value has exactly one encoding. So
// the hash of its bytes identifies a token, and a decoded value encodes to the same bytes again.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/hash/cid.h"
#include "base/result.h"

namespace kelbrant::authz {

// A CBOR value with all values nested in it.
class Cbor {
 public:
  struct Null {
    bool operator==(const Null&) const = default;
  };

  // From -2⁶⁴ to 2⁶⁴ - 1.
  using Integer = __int128_t;

  // Arbitrary bytes, whereas a `std::string` in a value is UTF-8.
  struct ByteString {
    Bytes bytes;
    bool operator==(const ByteString&) const = default;
  };

  using List = std::vector<Cbor>;
  using Entry = std::pair<std::string, Cbor>;

  // Its keys are in the order of the encoding: shorter ones first, and then as bytes.
  class Map {
   public:
    Map() = default;
    explicit Map(std::vector<Entry> entries);

    // Null if there is none.
    const Cbor* find(std::string_view key) const;

    const std::vector<Entry>& entries() const { return entries_; }
    bool operator==(const Map&) const;

   private:
    std::vector<Entry> entries_;
  };

  // `decode` refuses deeper nesting, so that code that walks a value may recurse.
  static constexpr size_t kMaxDepth = 128;

  // `decode` refuses more nested values than this. It bounds the memory of a decoded value, which
  // can be 64 times the size of its bytes.
  static constexpr size_t kMaxParts = 8192;

  using Value = std::variant<Null, bool, Integer, double, std::string, ByteString, Cid, List, Map>;

  Cbor() = default;
  template <typename T>
    requires(!std::is_same_v<std::decay_t<T>, Cbor> && std::is_constructible_v<Value, T>)
  Cbor(T&& value) : value_(std::forward<T>(value)) {}

  // Fails unless the whole input is one value in its canonical encoding.
  static Result<Cbor> decode(ByteView bytes);

  Bytes encode() const;

  // For error texts: JSON, with byte strings as h'00ff' and CIDs as their text.
  std::string debug_text() const;

  // Null unless it is of this kind.
  template <typename T>
  const T* get_if() const {
    return std::get_if<T>(&value_);
  }

  bool is_null() const { return get_if<Null>() != nullptr; }
  const Value& value() const { return value_; }
  bool operator==(const Cbor&) const = default;

 private:
  Value value_;
};

}  // namespace kelbrant::authz
