#include "inference/model/json.h"

#include <cmath>
#include <cstddef>

#include <fmt/core.h>

namespace kelbrant::inference {
namespace {

constexpr size_t kMaxLevels = 128;

bool is_too_deep(std::string_view text) {
  bool is_too_deep = false;
  each_bracket(text, 0, [&](size_t, size_t level) {
    is_too_deep = level > kMaxLevels;
    return !is_too_deep;
  });
  return is_too_deep;
}

const Json* find_at(const Json& value, std::initializer_list<std::string_view> path) {
  const Json* at = &value;
  for (const std::string_view name : path) {
    at = find_member(*at, name);
    if (at == nullptr) return nullptr;
  }
  return at;
}

}  // namespace

kelbrant::Result<Json, std::string> parse_json(std::string_view text) {
  if (is_too_deep(text)) return fail(fmt::format("JSON of more than {} levels", kMaxLevels));
  try {
    return Json::parse(text);
  } catch (const Json::parse_error& error) {
    return fail(fmt::format("no valid JSON at byte {} of {}", error.byte, text.size()));
  } catch (const Json::exception&) {
    return fail(std::string("a number out of range"));
  }
}

std::string to_text(const Json& value) {
  return value.dump(-1, ' ', false, Json::error_handler_t::replace);
}

std::string to_pretty_text(const Json& value) {
  return value.dump(2, ' ', false, Json::error_handler_t::replace);
}

const Json* find_member(const Json& value, std::string_view name) {
  if (!value.is_object()) return nullptr;
  const auto found = value.find(name);
  return found == value.end() ? nullptr : &*found;
}

std::optional<std::string> text_at(const Json& value,
                                   std::initializer_list<std::string_view> path) {
  const Json* found = find_at(value, path);
  if (found == nullptr || !found->is_string()) return std::nullopt;
  return found->get<std::string>();
}

std::optional<double> number_at(const Json& value, std::initializer_list<std::string_view> path) {
  const Json* found = find_at(value, path);
  if (found == nullptr || !found->is_number()) return std::nullopt;
  return found->get<double>();
}

uint64_t count_at(const Json& value, std::initializer_list<std::string_view> path) {
  const Json* found = find_at(value, path);
  return found != nullptr && found->is_number_unsigned() ? found->get<uint64_t>() : 0;
}

}  // namespace kelbrant::inference
