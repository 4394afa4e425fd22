// A property of a node or an edge, or a cell of a query result. A value owns all that it holds, and
// a copy is deep. Values of different kinds are never equal; their order is that of `ordval`.

#pragma once

#include <compare>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "wire/map.h"

namespace kelbrant::storage {

struct Timestamp {
  int64_t us = 0;  // since the UNIX epoch

  auto operator<=>(const Timestamp&) const = default;
};

class Value {
 public:
  using Null = std::monostate;
  using List = std::vector<Value>;
  using Map = wire::Map<std::string, Value>;

  // In the order of the alternatives of `Variant`.
  enum class Kind : uint8_t { kNull, kBool, kInt, kFloat, kString, kTimestamp, kList, kMap };
  using Variant = std::variant<Null, bool, int64_t, double, std::string, Timestamp, List, Map>;

  Value() = default;

  // From any alternative, and from what converts to one without loss: `Value(5)`, `Value("a")`.
  template <typename T>
    requires(!std::same_as<std::remove_cvref_t<T>, Value> && std::constructible_from<Variant, T>)
  explicit Value(T&& content) : variant_(std::forward<T>(content)) {}

  Kind kind() const { return static_cast<Kind>(variant_.index()); }

  // Null if the value is of another kind.
  template <typename T>
  const T* get_if() const {
    return std::get_if<T>(&variant_);
  }

  // For `std::visit`.
  const Variant& variant() const { return variant_; }
  Variant& variant() { return variant_; }

  // Floats compare as IEEE 754 has it: NaN equals nothing, and 0.0 equals -0.0.
  bool operator==(const Value& other) const;

  // Null, Int(-3), String("abc"), List([Float(1.5)]), Map({"a": Timestamp(12)})
  std::string debug_text() const;

 private:
  Variant variant_;
};

// "Null", "Bool", "Int", "Float", "String", "Timestamp", "List" or "Map".
std::string_view kind_name(Value::Kind kind);

}  // namespace kelbrant::storage
