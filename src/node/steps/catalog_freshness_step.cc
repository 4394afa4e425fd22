// Lets services read this node's replica of the pack catalog without missing what was committed.

#include <chrono>

#include "meta/rows.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"
#include "service/packs/pack_service.h"

namespace kelbrant::node {
namespace {

using namespace std::chrono_literals;

class ReadIndexFreshness final : public service::PackCatalogFreshness {
 public:
  explicit ReadIndexFreshness(std::shared_ptr<raft::RaftNode> meta) : meta_(std::move(meta)) {}

  raft::Result<> ensure_fresh() const override {
    TRY(meta_->read_index(5s));
    return {};
  }

 private:
  const std::shared_ptr<raft::RaftNode> meta_;
};

StartResult<> offer(Node& node) {
  const auto host = node.handles.require<raft::ShardHost>();
  if (auto group = host->get(meta::kMetaShard)) {
    node.handles.add(std::shared_ptr<const service::PackCatalogFreshness>(
        std::make_shared<ReadIndexFreshness>(std::move(group))));
  }
  return {};
}

}  // namespace

StepFile catalog_freshness_step() { return {Step::kCatalogFreshness, Runs::kInClusters, offer}; }

}  // namespace kelbrant::node
