#include "storage/value.h"

#include <array>

#include <fmt/core.h>

#include "base/text/text.h"

namespace kelbrant::storage {
namespace {

std::string content_text(Value::Null) { return {}; }
std::string content_text(bool flag) { return flag ? "true" : "false"; }
std::string content_text(int64_t number) { return std::to_string(number); }
std::string content_text(double number) { return debug_float(number); }
std::string content_text(const std::string& text) { return quoted_text(text); }
std::string content_text(Timestamp time) { return std::to_string(time.us); }

std::string content_text(const Value::List& list) {
  std::string items;
  for (const Value& item : list) {
    if (!items.empty()) items += ", ";
    items += item.debug_text();
  }
  return fmt::format("[{}]", items);
}

std::string content_text(const Value::Map& map) {
  std::string entries;
  for (const auto& [key, value] : map) {
    if (!entries.empty()) entries += ", ";
    entries += fmt::format("{}: {}", quoted_text(key), value.debug_text());
  }
  return fmt::format("{{{}}}", entries);
}

}  // namespace

bool Value::operator==(const Value& other) const { return variant_ == other.variant_; }

std::string Value::debug_text() const {
  if (kind() == Kind::kNull) return std::string(kind_name(kind()));
  return fmt::format(
      "{}({})", kind_name(kind()),
      std::visit([](const auto& content) { return content_text(content); }, variant_));
}

std::string_view kind_name(Value::Kind kind) {
  static constexpr std::array<std::string_view, std::variant_size_v<Value::Variant>> kNames = {
      "Null", "Bool", "Int", "Float", "String", "Timestamp", "List", "Map"};
  return kNames[std::to_underlying(kind)];
}

}  // namespace kelbrant::storage
