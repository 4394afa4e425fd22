// What generic code knows about a generated record or enumeration. The schema compiler fills these
// tables in; everybody else goes through the functions of codec.h.

#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace kelbrant::wire {

namespace runtime {
class Checker;
class Printer;
class Reader;
}  // namespace runtime

// Every record has one, as its member `kType`. The `void` pointers point to such a record.
struct MessageType {
  using Read = const char* (*)(void* record, const char* at, const char* end, runtime::Reader&);

  std::string_view name;       // "NodeRecord"
  std::string_view full_name;  // "kelbrant.v1.NodeRecord"
  Read read;
  void (*sort_maps)(void* record);  // null if there is no map anywhere inside
  void (*print)(const void* record, runtime::Printer&);

  // Null for a projection.
  size_t (*size)(const void* record);
  char* (*write)(const void* record, char* end);
  void (*check)(const void* record, runtime::Checker&);
};

// A record, or a projection of one.
template <typename T>
concept Decodable = std::same_as<decltype(T::kType), const MessageType>;

// A whole record. A projection lacks fields, so writing it back would lose them.
template <typename T>
concept Message = Decodable<T> && !requires { typename T::ProjectionOf; };

struct EnumValue {
  int32_t number;
  std::string_view full_name;   // "DREAM_STATE_BUDGET_WAIT"
  std::string_view debug_name;  // "BudgetWait"
};

// `enum_values(E{})` lists the named values of an enumeration in schema order.
template <typename E>
concept Enum = requires(E value) {
  { enum_values(value) } -> std::same_as<std::span<const EnumValue>>;
};

}  // namespace kelbrant::wire
