// Lets services read this node's replica of the pack catalog without missing what was committed.

#include <chrono>
#include <memory>
#include <optional>
#include <utility>

#include "base/threads/mutex.h"
#include "meta/rows.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"
#include "service/packs/pack_service.h"

namespace kelbrant::node {
namespace {

using namespace std::chrono_literals;

// Every search asks, so all that wait share the next answer. None takes one that was asked for
// before it came, as that may lack what it has to see.
class ReadIndexFreshness final : public service::PackCatalogFreshness {
 public:
  explicit ReadIndexFreshness(std::shared_ptr<raft::RaftNode> meta) : meta_(std::move(meta)) {}

  raft::Result<> ensure_fresh() const override EXCLUDES(mutex_) {
    MutexLock lock(mutex_);
    const std::shared_ptr<Round> mine = next_;
    while (!mine->outcome) {
      if (is_asking_) {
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

StartResult<> offer_catalog_freshness(Node& node) {
  const auto host = node.handles.require<raft::ShardHost>();
  if (auto group = host->get(meta::kMetaShard)) {
    node.handles.add(std::shared_ptr<const service::PackCatalogFreshness>(
        std::make_shared<ReadIndexFreshness>(std::move(group))));
  }
  return {};
}

}  // namespace

StepFile catalog_freshness_step() {
  return {Step::kCatalogFreshness, Runs::kInClusters, offer_catalog_freshness};
}

}  // namespace kelbrant::node
