// A node without a cluster: one shard with a log of its own, and the methods that agents call. It
// does no background work on what it is given, and lets everyone in.

#pragma once

#include <string>
#include <utility>

#include "node/cluster_config.h"

namespace kelbrant::node {

// Why a node does not serve.
class StartError {
 public:
  StartError(const ConfigError& error) : message_(error.message()), is_configuration_(true) {}
  StartError(const edge::ServeError& error) : message_(error.message()) {}
  explicit StartError(std::string message) : message_(std::move(message)) {}

  const std::string& message() const { return message_; }

  // Whether the settings are to blame, and not the machine.
  bool is_configuration() const { return is_configuration_; }

 private:
  std::string message_;
  bool is_configuration_ = false;
};

struct BareServerConfig {
  const ClusterConfig& cluster;  // for its TLS
  const std::string& data_dir;
  const std::string& listen;
};

// Returns only if the node cannot serve.
StartError run_bare_server(const BareServerConfig& config);

}  // namespace kelbrant::node
