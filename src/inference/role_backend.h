// Backends by pipeline role. A role with several targets is a pool, whose members share the calls
// and stand in for each other.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "inference/model/profile.h"
#include "inference/role_registry.h"
#include "wire/pb/admin_inspect.h"

namespace kelbrant::inference {

using SharedBackend = std::shared_ptr<InferenceBackend>;

// Calls that name no role count for `role`.
Result<SharedBackend> build_backend(const InferenceProfile& profile,
                                    std::optional<PipelineRole> role = std::nullopt);

// Leaves out the targets that cannot be built, and says so in the log; fails if none is left.
Result<SharedBackend> build_role_backend(const RoleRegistry& registry, const PipelineRole& role);

// The backends of all roles, as the registry has them at each moment. Any thread may use it.
class RoleBackends {
 public:
  explicit RoleBackends(std::shared_ptr<const SharedRoleRegistry> registry)
      : registry_(std::move(registry)) {}

  // The backend of the role, or of `profile_id` if the role has no target. It can still be used
  // after it was replaced here.
  Result<SharedBackend> find(const PipelineRole& role, const std::string& profile_id = {});

 private:
  const std::shared_ptr<const SharedRoleRegistry> registry_;
  Mutex mutex_;
  uint64_t built_at_ GUARDED_BY(mutex_) = 0;  // the registry's revision
  std::map<std::pair<PipelineRole, std::string>, Result<SharedBackend>> built_ GUARDED_BY(mutex_);
};

// One backend for all roles: each call goes to the model that its role has. Requests without a role
// go to that of `role`, texts to embed to the embedder's, documents to rank to the reranker's.
SharedBackend build_live_role_backend(std::shared_ptr<const SharedRoleRegistry> registry,
                                      std::optional<PipelineRole> role = std::nullopt);

// Whether each target of each role can be built. Fails if a role has none that can.
struct RoleBackendReport {
  std::vector<pb::PipelineMemberBuild> members;
  std::optional<InferError> error;
};
RoleBackendReport build_role_backend_report(const RoleRegistry& registry);

}  // namespace kelbrant::inference
