// Keeps the prompts of a node in step with the edits that the whole cluster has agreed on.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/function_ref.h"
#include "base/threads/mutex.h"
#include "edge/status.h"
#include "inference/prompts/registry.h"
#include "meta/meta_group.h"
#include "wire/pb/prompts.h"

namespace kelbrant::service {

// Any thread may use it.
class ClusterPrompts {
 public:
  // Without a meta group there are no edits.
  ClusterPrompts(std::shared_ptr<inference::PromptRegistry> registry,
                 std::shared_ptr<const meta::MetaGroup> meta)
      : registry_(std::move(registry)), meta_(std::move(meta)) {}

  // Brings the registry up to date with this node's replica, and returns what that holds. If it
  // cannot be read, the registry stays as it is.
  edge::Result<pb::PromptOverrides> refresh() EXCLUDES(mutex_);

  // Changes the edits. They are in use on this node when it returns. ABORTED if the command was
  // made from another version than the stored one.
  edge::Result<pb::PromptOverrides> propose(const pb::MetaCommand& command) EXCLUDES(mutex_);

  // A change that depends on the stored edits, as `ModelConfig::change` makes it.
  using MakeCommand =
      FunctionRef<pb::MetaCommand(const pb::PromptOverrides& stored, uint64_t base_version)>;
  edge::Result<pb::PromptOverrides> change(uint64_t base_version, MakeCommand make)
      EXCLUDES(mutex_);

 private:
  const std::shared_ptr<inference::PromptRegistry> registry_;
  const std::shared_ptr<const meta::MetaGroup> meta_;

  // Held from the read to the change of the registry, so that a slow thread cannot replace newer
  // prompts by older ones.
  Mutex mutex_;
  uint64_t applied_ GUARDED_BY(mutex_) = 0;  // the version that the registry has
};

}  // namespace kelbrant::service
