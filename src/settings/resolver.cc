#include "settings/resolver.h"

#include <utility>

#include "settings/new_value.h"
#include "settings/startup.h"

namespace kelbrant::settings {

std::optional<std::string> Resolver::node_override(std::string_view key) const {
  const ReadLock lock(mutex_);
  const auto found = node_.find(key);
  return found == node_.end() ? std::nullopt : std::optional(found->second);
}

Resolver::Display Resolver::resolve(const SettingDef& row) const {
  const auto taken = [&](const std::optional<std::string>& text) {
    return text && normalised_value(row, *text).has_value();
  };
  if (auto value = node_override(row.key); taken(value))
    return {std::move(*value), "node_override"};
  if (auto value = cluster_ ? cluster_(row.key) : std::nullopt; taken(value)) {
    return {std::move(*value), "cluster_override"};
  }
  if (const auto flag = flags_.find(row.key); flag != flags_.end()) return {flag->second, "flag"};
  if (auto value = startup_override(row)) return {std::move(*value), "env"};
  return {std::string(row.default_value), "default"};
}

Resolver::Display Resolver::resolve_display(const SettingDef& row) const {
  Display shown = resolve(row);
  if (row.secret && !shown.value.empty()) shown.value = kHiddenValue;
  return shown;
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
