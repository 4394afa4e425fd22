// Backends by pipeline role. A role with several targets is a pool, whose members share the calls
// and stand in for each other.

#pragma once

#include <memory>
#include <optional>
#include <vector>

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

// One backend for all roles, which follows the registry: a call goes to the model that its role has
// at that moment. Requests without a role go to that of `role`, texts to embed to the embedder's,
// documents to rank to the reranker's.
SharedBackend build_live_role_backend(std::shared_ptr<const SharedRoleRegistry> registry,
                                      std::optional<PipelineRole> role = std::nullopt);

// Whether each target of each role can be built. Fails if a role has none that can.
struct RoleBackendReport {
  std::vector<pb::PipelineMemberBuild> members;
  std::optional<InferError> error;
};
RoleBackendReport build_role_backend_report(const RoleRegistry& registry);

}  // namespace kelbrant::inference
