// JSON as models and providers write it: whatever arrives is checked before it is used, and no
// shape of it can throw.

#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>

#include <nlohmann/json.hpp>

#include "base/result.h"
#include "inference/model/json_fwd.h"

namespace kelbrant::inference {

// At most 128 levels deep. The error says what is wrong and quotes nothing of the text, which may
// hold a secret.
kelbrant::Result<Json, std::string> parse_json(std::string_view text);

// Shows the brackets outside of strings, from `begin` on, until a visitor returns false. `level`
// tells how many are open behind each.
template <typename Visitor>
void each_bracket(std::string_view text, size_t begin, Visitor visit) {
  size_t level = 0;
  bool in_string = false;
  for (size_t at = begin; at < text.size(); ++at) {
    const char c = text[at];
    if (in_string) {
      if (c == '\\') ++at;
      if (c == '"') in_string = false;
    } else if (c == '"') {
      in_string = true;
    } else if (c == '[' || c == '{') {
      if (!visit(at, ++level)) return;
    } else if ((c == ']' || c == '}') && level > 0) {
      if (!visit(at, --level)) return;
    }
  }
}

// Compact, or indented by two blanks. What is not UTF-8 appears as U+FFFD.
std::string to_text(const Json& value);
std::string to_pretty_text(const Json& value);
std::string to_text(const std::same_as<OrderedJson> auto& value) {
  return value.dump(-1, ' ', false, OrderedJson::error_handler_t::replace);
}

// Null unless it is an object with that member.
const Json* find_member(const Json& value, std::string_view name);
const Json* find_member(const OrderedJson&, std::string_view) = delete;  // would be of a copy

// The value at the end of a path of names, if all of it is there and of the wanted type.
std::optional<std::string> text_at(const Json& value, std::initializer_list<std::string_view> path);
std::optional<double> number_at(const Json& value, std::initializer_list<std::string_view> path);

// 0 for a count that is missing, negative or no whole number.
uint64_t count_at(const Json& value, std::initializer_list<std::string_view> path);

// What a structured answer must look like. Providers see the name.
struct AnswerSchema {
  std::string name;
  OrderedJson schema;
};

}  // namespace kelbrant::inference
