// Holds enrichment back until all the models that it needs are assigned. Roles are mostly assigned
// one after another: with only some of them, every episode would fail at the first stage whose role
// has no model.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "enrich/memory_ops.h"
#include "enrich/stages/reviews.h"
#include "inference/role_registry.h"

namespace kelbrant::enrich {

// For one thread.
class PipelineGate {
 public:
  // Publishes the state of the shard's pipeline in `memory_ops`. That and `reviewers` may be null.
  PipelineGate(uint32_t shard, std::shared_ptr<const inference::SharedRoleRegistry> roles,
               std::shared_ptr<const ReviewerRegistry> reviewers,
               std::shared_ptr<MemoryOpRegistry> memory_ops);

  // Why nothing can be enriched now; empty if it can. It costs next to nothing unless the roles or
  // reviewers have changed since the last call.
  const std::string& check(int64_t now_us);

 private:
  void publish(const inference::RoleRegistry& roles, std::vector<pb::PipelineMemberBuild> members,
               int64_t now_us) const;

  const uint32_t shard_;
  const std::shared_ptr<const inference::SharedRoleRegistry> roles_;
  const std::shared_ptr<const ReviewerRegistry> reviewers_;
  const std::shared_ptr<MemoryOpRegistry> memory_ops_;
  std::optional<std::pair<uint64_t, uint64_t>> checked_revision_;  // of roles and reviewers
  std::string reason_;
};

}  // namespace kelbrant::enrich
