// The live value of a setting: this node's override, else the cluster's, else what the node was
// started with. One resolver serves a node, and any thread may use it.

#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/env.h"
#include "base/threads/mutex.h"
#include "settings/catalog.h"

namespace kelbrant::settings {

class Resolver {
 public:
  // Looks a key up among the overrides that the cluster has agreed on, anew each time. It answers
  // nothing if there is none, or if it cannot be read. A node without a cluster has no such
  // look-up.
  using ClusterOverrides = std::function<std::optional<std::string>(std::string_view key)>;

  // By key, the values that flags of `serve` have given.
  using Flags = std::map<std::string_view, std::string>;

  explicit Resolver(ClusterOverrides cluster = {}, Flags flags = {})
      : cluster_(std::move(cluster)), flags_(std::move(flags)) {}

  // Invalid overrides are ignored.
  std::string get_text(Text setting) const { return resolve(*setting).value; }
  uint64_t get_u64(WholeNumber setting) const {
    return parse_decimal(resolve(*setting).value).value();
  }
  double get_f64(Ratio setting) const { return parse_float(resolve(*setting).value).value(); }
  bool get_bool(Switch setting) const { return resolve(*setting).value == "true"; }

  // The value and the layer that it comes from: "node_override", "cluster_override", "flag", "env"
  // or "default". Of a secret it only tells whether it is set.
  struct Display {
    std::string value;
    std::string_view source;
  };
  Display resolve_display(const SettingDef& row) const;

  // The node's overrides last as long as the process.
  void set_node(std::string_view key, std::string value);
  void clear_node(std::string_view key);

 private:
  Display resolve(const SettingDef& row) const;
  std::optional<std::string> node_override(std::string_view key) const;

  const ClusterOverrides cluster_;
  const Flags flags_;
  mutable SharedMutex mutex_;
  std::map<std::string, std::string, std::less<>> node_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::settings
