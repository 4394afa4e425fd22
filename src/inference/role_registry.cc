#include "inference/role_registry.h"

#include <algorithm>

#include <fmt/core.h>

namespace kelbrant::inference {

void RoleRegistry::register_profile(InferenceProfile profile) {
  std::string id = profile.id;
  profiles_.insert_or_assign(std::move(id), std::move(profile));
}

void RoleRegistry::add_target(const PipelineRole& role, std::string_view profile_id,
                              uint32_t weight) {
  std::vector<RoleTarget>& targets = assignments_[role];
  auto target = std::ranges::find(targets, profile_id, &RoleTarget::profile_id);
  if (target == targets.end()) {
    target = targets.insert(target, {.profile_id = std::string(profile_id)});
  }
  target->weight = std::max(weight, 1U);
}

void RoleRegistry::assign(const PipelineRole& role, std::string_view profile_id) {
  assignments_[role] = {{.profile_id = std::string(profile_id)}};
}

const InferenceProfile* RoleRegistry::find_profile(std::string_view id) const {
  const auto found = profiles_.find(id);
  return found == profiles_.end() ? nullptr : &found->second;
}

kelbrant::Result<InferenceProfile> RoleRegistry::profile_for(const PipelineRole& role) const {
  const std::string name = role.canonical_name();
  const auto targets = assignments_.find(role);
  if (targets == assignments_.end() || targets->second.empty()) {
    return fail(
        Error(Error::kFailedPrecondition, fmt::format("no profile is assigned to role {}", name)));
  }
  const std::string& id = targets->second.front().profile_id;
  const InferenceProfile* profile = find_profile(id);
  if (profile == nullptr) {
    return fail(Error(Error::kFailedPrecondition,
                      fmt::format("role {} is assigned to unknown profile {}", name, id)));
  }
  if (role.kind() == PipelineRole::kEmbedder && !profile->capabilities.embeddings) {
    return fail(Error(
        Error::kFailedPrecondition,
        fmt::format("role {} requires embeddings, but profile {} has capabilities.embeddings=false",
                    name, id)));
  }
  return *profile;
}

void RoleRegistry::set_unprojected(std::vector<UnprojectedAssignment> assignments) {
  unprojected_ = std::move(assignments);
}

}  // namespace kelbrant::inference
