// Finds the engine that serves a request. The key of most is a group, whose records all lie on one
// shard. Handlers ask before they do anything else, and pass a refusal on to the client.
//
// A node without a cluster has one engine, and that serves everything.

#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "exec/engine.h"
#include "wire/status.h"

namespace kelbrant::cluster {

enum class Access : bool { kRead, kWrite };

// Immutable, and shared by all handlers.
class Coordinator {
 public:
  explicit Coordinator(std::shared_ptr<exec::Engine> engine) : engine_(std::move(engine)) {}

  using Route = kelbrant::Result<std::shared_ptr<exec::Engine>, wire::Status>;

  Route route(std::string_view /*group_id*/, Access) const { return engine_; }

  // Where a search runs: on one shard, or as one search over several (search_fanout.h).
  struct SearchPlan {
    std::vector<std::shared_ptr<exec::Engine>> shards;  // at least one
    bool is_global = false;
  };
  // A single group is searched on its own shard; several, or none, on all that this node serves.
  // Mounted packs are searched together with the groups, on the shards given.
  kelbrant::Result<SearchPlan, wire::Status> plan_search(
      std::span<const std::string> group_ids, std::span<const uint32_t> pack_shards = {}) const;

  // Where a stored document lies. An edge to it carries both numbers.
  struct ContentPlace {
    uint32_t shard = 0;
    uint64_t routing_epoch = 0;
  };
  ContentPlace place_of_content(ByteView /*content_id*/) const { return {engine_->shard(), 0}; }

 private:
  std::vector<std::shared_ptr<exec::Engine>> shards() const { return {engine_}; }

  const std::shared_ptr<exec::Engine> engine_;
};

}  // namespace kelbrant::cluster
