// Finishes the installs and removals of packs that have been cut short.

#include <algorithm>
#include <chrono>

#include "base/threads/periodic_thread.h"
#include "node/bring_up.h"
#include "pack/installed/reconciler.h"

namespace kelbrant::node {
namespace {

using namespace std::chrono_literals;

class ReconcilerThread {
 public:
  ReconcilerThread(std::shared_ptr<const raft::ShardHost> host, pack::PackReconciler reconciler)
      : host_(std::move(host)),
        reconciler_(std::move(reconciler)),
        thread_("kelbrant-pack-reconciler", [this] { return run(); }) {}
  ~ReconcilerThread() { stop_.request_stop(); }

 private:
  std::chrono::nanoseconds run() {
    // Right after the start no shard has a leader, and all packs would be passed over.
    if (seconds_waited_ < 60 && !all_groups_have_leaders()) {
      ++seconds_waited_;
      return 1s;
    }
    seconds_waited_ = 60;
    (void)reconciler_.run_once(stop_.get_token());
    return 1min;
  }

  bool all_groups_have_leaders() const {
    return std::ranges::all_of(host_->hosted_groups(), [&](raft::GroupId group) {
      const auto status = host_->group_status(group);
      const auto leader = status ? status->leader_id : std::nullopt;
      return leader && (*leader != host_->node_id() || host_->is_leader(group));
    });
  }

  const std::shared_ptr<const raft::ShardHost> host_;
  pack::PackReconciler reconciler_;
  std::stop_source stop_;
  int seconds_waited_ = 0;
  PeriodicThread thread_;
};

StartResult<> start_pack_reconciler(Node& node) {
  node.keep<ReconcilerThread>(
      node.handles.require<raft::ShardHost>(),
      pack::PackReconciler(node.handles.require<pack::PackInstaller>(),
                           node.handles.require<const pack::PackRemover>()));
  return {};
}

}  // namespace

StepFile pack_reconciler_step() {
  return {Step::kPackReconciler, Runs::kInClusters, start_pack_reconciler};
}

}  // namespace kelbrant::node
