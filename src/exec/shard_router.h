// Tells which shard of a cluster holds a group. Relationships store the shard of their target.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kelbrant::exec {

// May be called from many threads at once.
class ShardRouter {
 public:
  virtual ~ShardRouter() = default;

  virtual uint32_t owner_shard(std::string_view group_id) const = 0;
  virtual uint64_t routing_epoch() const = 0;

  // Where clients reach a node; empty if it is unknown.
  virtual std::string node_address(uint64_t node) const = 0;
};

}  // namespace kelbrant::exec
