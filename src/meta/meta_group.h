// The meta group as services and workers meet it. A node without a cluster has none.

#pragma once

#include <memory>

#include "meta/meta_proposer.h"
#include "meta/rows.h"

namespace kelbrant::meta {

struct MetaGroup {
  // Changes what the cluster has agreed on, from any node.
  const std::shared_ptr<MetaProposer> proposer;

  // This node's replica of it, to be read with `meta/rows.h` and its neighbours.
  const std::shared_ptr<const Store> store;
};

}  // namespace kelbrant::meta
