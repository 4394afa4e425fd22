// The arguments of `kelbrant serve`, checked, with the cluster's identity taken from
// KELBRANT_NODE_ID, KELBRANT_PEERS and KELBRANT_META_MEMBERS where no flag gives it.

#pragma once

#include <optional>
#include <string>

#include "cli/help.h"
#include "node/cluster_config.h"
#include "settings/resolver.h"

namespace kelbrant::cli {

struct ServeArgs {
  // `--config` has been taken out before.
  static Result<ServeArgs> parse(Words words);

  node::ClusterConfig cluster;
  std::string data_dir;
  std::string listen;
  std::optional<std::string> ui_listen;
  bool minimal = false;
  settings::Resolver::Flags flags;  // the settings that flags have given
};

}  // namespace kelbrant::cli
