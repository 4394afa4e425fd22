#include "settings/resolver.h"

#include <algorithm>
#include <utility>

#include "base/env.h"
#include "base/text/ascii.h"
#include "base/text/text.h"

namespace kelbrant::settings {
namespace {

std::optional<int64_t> parse_signed(std::string_view text) {
  if (!text.starts_with('-')) {
    const auto number = parse_decimal(text);
    return number && std::in_range<int64_t>(*number) ? std::optional(int64_t(*number))
                                                     : std::nullopt;
  }
  int64_t number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

std::optional<bool> parse_bool(std::string_view text) {
  const std::string word = to_lower(trim_white_space(text));
  if (word == "1" || word == "true") return true;
  if (word == "0" || word == "false") return false;
  return std::nullopt;
}

}  // namespace

std::optional<std::string> Resolver::node_override(std::string_view key) const {
  const ReadLock lock(mutex_);
  const auto found = node_.find(key);
  return found == node_.end() ? std::nullopt : std::optional(found->second);
}

std::optional<std::string> Resolver::cluster_override(std::string_view key) const {
  return cluster_ ? cluster_(key) : std::nullopt;
}

std::optional<std::string> Resolver::find_override(std::string_view key) const {
  auto value = node_override(key);
  return value ? value : cluster_override(key);
}

double Resolver::get_f64(std::string_view key, double fallback) const {
  const auto text = find_override(key);
  return text ? parse_float(trim_white_space(*text)).value_or(fallback) : fallback;
}

int64_t Resolver::get_i64(std::string_view key, int64_t fallback) const {
  const auto text = find_override(key);
  return text ? parse_signed(*text).value_or(fallback) : fallback;
}

uint64_t Resolver::get_u64(std::string_view key, uint64_t fallback) const {
  const auto text = find_override(key);
  return text ? parse_decimal(*text).value_or(fallback) : fallback;
}

bool Resolver::get_bool(std::string_view key, bool fallback) const {
  const auto text = find_override(key);
  return text ? parse_bool(*text).value_or(fallback) : fallback;
}

Resolver::Display Resolver::resolve_display(const SettingDef& row) const {
  if (auto value = node_override(row.key)) return {std::move(*value), "node_override"};
  if (auto value = cluster_override(row.key)) return {std::move(*value), "cluster_override"};
  if (row.env_var != nullptr) {
    if (auto value = env_text(row.env_var).value_or(""); !value.empty()) {
      return {std::move(value), "env"};
    }
  }
  return {std::string(row.default_value), "default"};
}

void Resolver::set_node(std::string_view key, std::string value) {
  const WriteLock lock(mutex_);
  node_.insert_or_assign(std::string(key), std::move(value));
}

void Resolver::clear_node(std::string_view key) {
  const WriteLock lock(mutex_);
  if (const auto found = node_.find(key); found != node_.end()) node_.erase(found);
}

}  // namespace kelbrant::settings
