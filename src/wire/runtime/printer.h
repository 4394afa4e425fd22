// Debug text, for generated code. Speed does not matter here and the size of the generated code
// does, so nothing is inlined into it.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "wire/codec.h"
#include "wire/runtime/forms.h"

namespace kelbrant::wire::runtime {

class Printer {
 public:
  // Name { field: value, field: value }, or the name alone if there are no fields.
  void message(const MessageType& type, const void* record);

  template <typename Form, typename T>
  [[gnu::noinline]] void field(Form form, const char* name, const T& value) {
    label(name);
    print(form, value);
  }

  // oneof: Some(Arm(value))
  template <typename Form, typename T>
  [[gnu::noinline]] void arm(Form form, const char* oneof, const char* name, const T& value) {
    label(oneof);
    put("Some(");
    put(name);
    put("(");
    print(form, value);
    put("))");
  }
  void no_arm(const char* oneof);

  std::string text() && { return std::move(text_); }

 private:
  void print(Number, bool value);
  void print(Number, int32_t value);
  void print(Number, uint32_t value);
  void print(Number, int64_t value);
  void print(Number, uint64_t value);
  void print(Number, float value);
  void print(Number, double value);
  void print(Text, std::string_view text);
  void print(Blob, std::string_view bytes);
  void print(Secret, std::string_view bytes);

  void print(Number, Enum auto value) { put(debug_text(value)); }

  template <Message M>
  void print(Nested, const M& record) {
    message(M::kType, &record);
  }

  template <typename Form, typename T>
  void print(Form form, const std::optional<T>& value) {
    if (!value) return put("None");
    put("Some(");
    print(form, *value);
    put(")");
  }

  template <typename Form, typename T>
  void print(Form form, const std::vector<T>& list) {
    put("[");
    for (const char* separator = ""; const T& element : list) {
      put(std::exchange(separator, ", "));
      print(form, element);
    }
    put("]");
  }

  template <typename KeyForm, typename ValueForm, typename K, typename V>
  void print(Entry<KeyForm, ValueForm>, const Map<K, V>& map) {
    put("{");
    for (const char* separator = ""; const auto& [key, value] : map) {
      put(std::exchange(separator, ", "));
      print(KeyForm{}, key);
      put(": ");
      print(ValueForm{}, value);
    }
    put("}");
  }

  void label(const char* name);
  void put(std::string_view text);

  std::string text_;
  bool has_fields_ = false;  // whether the innermost open message has printed one
};

}  // namespace kelbrant::wire::runtime
