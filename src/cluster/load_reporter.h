// Tells the cluster how busy a shard is, so that the leader of the meta group can see which one has
// too much to do. The node that leads the shard reports.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "cluster/coordinator.h"
#include "exec/engine.h"
#include "meta/meta_proposer.h"
#include "wire/pb/meta.h"

namespace kelbrant::cluster {

// For one thread.
class LoadReporter {
 public:
  LoadReporter(std::shared_ptr<exec::Engine> engine, std::shared_ptr<const Coordinator> coordinator,
               std::shared_ptr<meta::MetaProposer> proposer);

  // The load since the last call, in requests a second; nothing on a node that does not lead the
  // shard. The first sample has no rates.
  std::optional<pb::ShardLoad> sample(int64_t now_us);

  // Samples and reports. A report that gets lost is not sent again.
  void report_once();

 private:
  const std::shared_ptr<exec::Engine> engine_;
  const std::shared_ptr<const Coordinator> coordinator_;
  const std::shared_ptr<meta::MetaProposer> proposer_;

  RequestCounts last_counts_;
  int64_t last_us_ = 0;
  uint64_t samples_ = 0;
};

}  // namespace kelbrant::cluster
