// The live value of a setting: this node's override, else the cluster's, else the default of
// whoever asks. One resolver serves a node, and any thread may use it.

#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/threads/mutex.h"
#include "settings/registry.h"

namespace kelbrant::settings {

class Resolver {
 public:
  // Looks a key up among the overrides that the cluster has agreed on, anew each time. It answers
  // nothing if there is none, or if it cannot be read. A node without a cluster has no such
  // look-up.
  using ClusterOverrides = std::function<std::optional<std::string>(std::string_view key)>;

  explicit Resolver(ClusterOverrides cluster = {}) : cluster_(std::move(cluster)) {}

  std::optional<std::string> node_override(std::string_view key) const;
  std::optional<std::string> cluster_override(std::string_view key) const;

  // An override that is no such number or truth value counts as none.
  double get_f64(std::string_view key, double fallback) const;
  int64_t get_i64(std::string_view key, int64_t fallback) const;
  uint64_t get_u64(std::string_view key, uint64_t fallback) const;
  bool get_bool(std::string_view key, bool fallback) const;

  // For people: also tells the layer, "node_override", "cluster_override", "env" or "default".
  struct Display {
    std::string value;
    std::string_view source;
  };
  Display resolve_display(const SettingDef& row) const;

  // The node's overrides last as long as the process.
  void set_node(std::string_view key, std::string value);
  void clear_node(std::string_view key);

 private:
  std::optional<std::string> find_override(std::string_view key) const;

  const ClusterOverrides cluster_;
  mutable SharedMutex mutex_;
  std::map<std::string, std::string, std::less<>> node_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::settings
