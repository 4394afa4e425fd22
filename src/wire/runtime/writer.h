// Measuring and writing fields, for generated code.
//
// A record is measured once and then written from its last byte to its first. By the time a nested
// message's length is due, the message is already written, so nothing is measured twice. Every
// `put_*` takes the address before which to write and returns the first address written.

#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/varint.h"
#include "wire/runtime/forms.h"

namespace kelbrant::wire::runtime {

// Signed numbers and enumerations are sign-extended.
template <typename T>
uint64_t as_varint(T value) {
  return static_cast<uint64_t>(static_cast<int64_t>(value));
}

inline size_t key_size(uint32_t number) { return varint_size(make_key(number, WireType::kVarint)); }

inline size_t delimited_size(uint32_t number, size_t length) {
  return key_size(number) + varint_size(length) + length;
}

template <typename T>
size_t number_size(T value) {
  if constexpr (std::floating_point<T>) {
    return sizeof value;
  } else {
    return varint_size(as_varint(value));
  }
}

inline char* put_varint(uint64_t value, char* at) {
  if (value < 0x80) [[likely]] {
    *--at = static_cast<char>(value);
    return at;
  }
  at -= varint_size(value);
  store_varint(at, value);
  return at;
}

inline char* put_bytes(const void* bytes, size_t size, char* at) {
  return static_cast<char*>(std::memcpy(at - size, bytes, size));
}

template <typename T>
char* put_number(T value, char* at) {
  if constexpr (std::floating_point<T>) {
    return put_bytes(&value, sizeof value, at);
  } else {
    return put_varint(as_varint(value), at);
  }
}

// The key and length of the content in [at, end).
inline char* put_header(uint32_t number, char* at, const char* end) {
  return put_varint(make_key(number, WireType::kLengthDelimited), put_varint(end - at, at));
}

// A value that is written whatever it is: an arm, a present optional, an element of a list.

template <typename T>
size_t value_size(Number, uint32_t number, T value) {
  return key_size(number) + number_size(value);
}
template <typename T>
char* put_value(Number, uint32_t number, T value, char* at) {
  return put_varint(make_key(number, kWireTypeOf<Number, T>), put_number(value, at));
}

size_t value_size(Stringlike auto, uint32_t number, const std::string& value) {
  return delimited_size(number, value.size());
}
char* put_value(Stringlike auto, uint32_t number, const std::string& value, char* at) {
  return put_header(number, put_bytes(value.data(), value.size(), at), at);
}

template <typename M>
size_t value_size(Nested, uint32_t number, const M& value) {
  return delimited_size(number, M::kType.size(&value));
}
template <typename M>
char* put_value(Nested, uint32_t number, const M& value, char* at) {
  return put_header(number, M::kType.write(&value, at), at);
}

// A field without presence is left out at its default. Negative zero counts as the default.

template <typename T>
bool is_default(const T& value) {
  return value == T{};
}
inline bool is_default(const std::string& value) { return value.empty(); }

template <typename Form, typename T>
size_t field_size(Form form, uint32_t number, const T& value) {
  return is_default(value) ? 0 : value_size(form, number, value);
}
template <typename Form, typename T>
char* put_field(Form form, uint32_t number, const T& value, char* at) {
  return is_default(value) ? at : put_value(form, number, value, at);
}

template <typename Form, typename T>
size_t field_size(Form form, uint32_t number, const std::optional<T>& value) {
  return value ? value_size(form, number, *value) : 0;
}
template <typename Form, typename T>
char* put_field(Form form, uint32_t number, const std::optional<T>& value, char* at) {
  return value ? put_value(form, number, *value, at) : at;
}

// Numbers are packed into one field; other elements are a field each.

template <typename Form, typename T>
size_t field_size(Form form, uint32_t number, const std::vector<T>& list) {
  size_t size = 0;
  if constexpr (std::same_as<Form, Number>) {
    for (const T element : list) size += number_size(element);
    return list.empty() ? 0 : delimited_size(number, size);
  } else {
    for (const T& element : list) size += value_size(form, number, element);
    return size;
  }
}
template <typename Form, typename T>
char* put_field(Form form, uint32_t number, const std::vector<T>& list, char* at) {
  if (list.empty()) return at;
  const char* const end = at;
  if constexpr (std::floating_point<T>) {
    return put_header(number, put_bytes(list.data(), list.size() * sizeof(T), at), end);
  } else if constexpr (std::same_as<Form, Number>) {
    for (size_t i = list.size(); i-- > 0;) at = put_number<T>(list[i], at);
    return put_header(number, at, end);
  } else {
    for (size_t i = list.size(); i-- > 0;) at = put_value(form, number, list[i], at);
    return at;
  }
}

// In a map entry the key and the value are left out at their defaults. A message is at its default
// exactly when it encodes to nothing.

template <typename KeyForm, typename ValueForm, typename K, typename V>
size_t field_size(Entry<KeyForm, ValueForm>, uint32_t number, const Map<K, V>& map) {
  size_t size = 0;
  for (const auto& [key, value] : map) {
    size_t entry = field_size(KeyForm{}, 1, key);
    if constexpr (std::same_as<ValueForm, Nested>) {
      if (const size_t length = V::kType.size(&value)) entry += delimited_size(2, length);
    } else {
      entry += field_size(ValueForm{}, 2, value);
    }
    size += delimited_size(number, entry);
  }
  return size;
}
template <typename KeyForm, typename ValueForm, typename K, typename V>
char* put_field(Entry<KeyForm, ValueForm>, uint32_t number, const Map<K, V>& map, char* at) {
  for (auto entry = map.end(); entry != map.begin();) {
    const auto& [key, value] = *--entry;
    const char* const end = at;
    if constexpr (std::same_as<ValueForm, Nested>) {
      at = V::kType.write(&value, at);
      if (at != end) at = put_header(2, at, end);
    } else {
      at = put_field(ValueForm{}, 2, value, at);
    }
    at = put_header(number, put_field(KeyForm{}, 1, key, at), end);
  }
  return at;
}

}  // namespace kelbrant::wire::runtime
