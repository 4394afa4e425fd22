#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <utility>

#include "base/log.h"
#include "base/threads/computing_turn.h"
#include "base/threads/mutex.h"
#include "base/threads/periodic_thread.h"
#include "meta/rows.h"
#include "node/parts.h"
#include "pack/fork/forker.h"
#include "pack/install/installer.h"
#include "pack/installed/artifact_reader.h"
#include "pack/installed/peer_service.h"
#include "pack/installed/reconciler.h"
#include "pack/installed/remover.h"
#include "pack/mount/mount_manager.h"
#include "raft/net/shard_host.h"
#include "service/packs/mounted_packs.h"
#include "service/packs/pack_service.h"
#include "service/packs/pack_updates.h"

namespace kelbrant::node {
namespace {

using namespace std::chrono_literals;

// Lets services read this node's replica of the pack catalog without missing what was committed.
// Every search needs this, so callers that wait share the next read index. A caller never uses one
// that was requested before it came, since later commits could be missing from it.
class ReadIndexFreshness final : public service::PackCatalogFreshness {
 public:
  explicit ReadIndexFreshness(std::shared_ptr<raft::RaftNode> meta) : meta_(std::move(meta)) {}

  raft::Result<> ensure_fresh() const override EXCLUDES(mutex_) {
    MutexLock lock(mutex_);
    const std::shared_ptr<Round> mine = next_;
    while (!mine->outcome) {
      if (is_asking_) {
        ComputingTurn::pass_on();
        mine->changed.wait(mutex_);
        continue;
      }
      is_asking_ = true;
      next_ = std::make_shared<Round>();
      raft::Result<> outcome;
      {
        MutexUnlock unlock(mutex_);
        if (const auto index = meta_->read_index(5s); !index) outcome = fail(index.error());
      }
      mine->outcome = std::move(outcome);
      is_asking_ = false;
      mine->changed.notify_all();
      next_->changed.notify_one();  // who asks for all that have come meanwhile
    }
    return *mine->outcome;
  }

 private:
  struct Round {
    std::optional<raft::Result<>> outcome;
    CondVar changed;
  };

  const std::shared_ptr<raft::RaftNode> meta_;
  mutable Mutex mutex_;
  mutable bool is_asking_ GUARDED_BY(mutex_) = false;
  mutable std::shared_ptr<Round> next_ GUARDED_BY(mutex_) = std::make_shared<Round>();
};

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

}  // namespace

void offer_packs(Node& node) {
  service::Collaborators& handles = node.handles;
  const auto& meta = handles.meta;
  const auto& host = handles.host;
  const auto staging =
      std::make_shared<const pack::StagingStore>(node.config.data_dir + "/packs/staging");
  if (const auto cleared = staging->remove_leftovers(); !cleared) {
    log_line("kelbrant: {} cannot be cleared: {}", staging->dir(), cleared.error().message());
  }
  if (!meta) {
    handles.packs = std::make_shared<const service::PackService>(staging);
    return;
  }
  const auto freshness = std::make_shared<const ReadIndexFreshness>(host->get(meta::kMetaShard));
  handles.packs = std::make_shared<const service::PackService>(staging, freshness);
  handles.ready_mounts = std::make_shared<const pack::ReadyMounts>(meta->store);
  handles.mounted_packs =
      std::make_shared<const service::MountedPacks>(handles.ready_mounts, freshness);
  handles.pack_mounts = std::make_shared<const pack::PackMountManager>(meta);
  handles.pack_installer = std::make_shared<pack::PackInstaller>(
      handles.coordinator, pack::PackCatalog(meta), staging,
      pack::PackInstaller::Options{.limits = handles.packs->config().limits});
  handles.pack_remover =
      std::make_shared<const pack::PackRemover>(handles.coordinator, pack::PackCatalog(meta));
  handles.pack_forker = std::make_shared<const pack::PackForker>(
      pack::PackForker::Parts{.coordinator = handles.coordinator,
                              .meta = meta,
                              .mounts = handles.ready_mounts,
                              .host = host,
                              .limits = handles.pack_installer->limits()});
  const auto reader =
      std::make_shared<const pack::PackArtifactReader>(host, handles.pack_installer);
  handles.pack_updates = std::make_shared<service::PackUpdates>(
      meta, freshness,
      service::PackReading{
          .recover = std::bind_front(&pack::PackArtifactReader::recover_target, reader),
          .read = std::bind_front(&pack::PackArtifactReader::canonical_pack, reader)});
  std::make_shared<pack::PackPeerService>(host, handles.coordinator)->add_to(node.routes);
}

void start_pack_reconciler(Node& node) {
  node.keep<ReconcilerThread>(node.handles.host, pack::PackReconciler(node.handles.pack_installer,
                                                                      node.handles.pack_remover));
}

}  // namespace kelbrant::node
