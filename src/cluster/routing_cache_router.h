// Gives engines access to the routing table, whose shards and epoch they record on relationships.

#pragma once

#include <memory>
#include <string>
#include <utility>

#include "exec/shard_router.h"
#include "meta/routing.h"

namespace kelbrant::cluster {

class RoutingCacheRouter final : public exec::ShardRouter {
 public:
  explicit RoutingCacheRouter(std::shared_ptr<const meta::RoutingCache> routing)
      : routing_(std::move(routing)) {}

  uint32_t owner_shard(std::string_view group_id) const override {
    return routing_->current()->shard_of(group_id);
  }
  uint64_t routing_epoch() const override { return routing_->current()->epoch(); }
  std::string node_address(uint64_t node) const override {
    return std::string(routing_->current()->node_address(node));
  }

 private:
  const std::shared_ptr<const meta::RoutingCache> routing_;
};

}  // namespace kelbrant::cluster
