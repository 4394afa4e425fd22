// Finds the engine that serves a request. The key of most is a group, whose records all lie on one
// shard. Handlers ask before they do anything else, and pass a refusal on to the client.
//
// A node without a cluster has one engine, and that serves everything.

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>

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

  // Where a stored document lies. An edge to it carries both numbers.
  struct ContentPlace {
    uint32_t shard = 0;
    uint64_t routing_epoch = 0;
  };
  ContentPlace place_of_content(ByteView /*content_id*/) const { return {engine_->shard(), 0}; }

 private:
  const std::shared_ptr<exec::Engine> engine_;
};

}  // namespace kelbrant::cluster
