#include "enrich/scheduling/pipeline_gate.h"

#include <algorithm>
#include <array>
#include <utility>

#include <fmt/core.h>

#include "inference/role_backend.h"

namespace kelbrant::enrich {
namespace {

using inference::PipelineRole;

// What is wrong with the first role that has no model to ask.
std::string missing_role(const inference::RoleRegistry& roles,
                         const std::vector<pb::PipelineMemberBuild>& members) {
  for (const PipelineRole role :
       {PipelineRole::kExtractor, PipelineRole::kReflexion, PipelineRole::kResolver,
        PipelineRole::kTemporal, PipelineRole::kInvalidator, PipelineRole::kEmbedder}) {
    if (const auto profile = roles.profile_for(role); !profile) {
      return fmt::format("resolving roles: {}", profile.error().message());
    }
    std::string failure;
    const bool has_backend = std::ranges::any_of(members, [&](const auto& member) {
      if (member.role != role.canonical_name()) return false;
      if (!member.ok) failure = member.error;
      return member.ok;
    });
    if (!has_backend) return fmt::format("building per-role backends: {}", failure);
  }
  return "";
}

}  // namespace

PipelineGate::PipelineGate(uint32_t shard,
                           std::shared_ptr<const inference::SharedRoleRegistry> roles,
                           std::shared_ptr<const ReviewerRegistry> reviewers,
                           std::shared_ptr<MemoryOpRegistry> memory_ops)
    : shard_(shard),
      roles_(std::move(roles)),
      reviewers_(std::move(reviewers)),
      memory_ops_(std::move(memory_ops)) {}

const std::string& PipelineGate::check(int64_t now_us) {
  // Taken before the roles: a change in between is seen at the next call.
  const std::pair revision(roles_->revision(), reviewers_ ? reviewers_->revision() : 0);
  if (checked_revision_ == revision) return reason_;
  const inference::RoleRegistry roles = roles_->snapshot();
  std::vector<pb::PipelineMemberBuild> members =
      inference::build_role_backend_report(roles).members;
  reason_ = missing_role(roles, members);
  checked_revision_ = revision;
  if (memory_ops_) publish(roles, std::move(members), now_us);
  return reason_;
}

void PipelineGate::publish(const inference::RoleRegistry& roles,
                           std::vector<pb::PipelineMemberBuild> members, int64_t now_us) const {
  const bool is_gated = !reason_.empty();
  for (const inference::UnprojectedAssignment& left_out : roles.unprojected()) {
    members.push_back({.role = left_out.role,
                       .profile_id = left_out.provider_id + "/" + left_out.model_id,
                       .error = left_out.reason});
  }
  // Reviewers without a model are only reported: they are passed over, and hold nothing back.
  for (const pb::Reviewer& reviewer :
       reviewers_ ? reviewers_->list() : std::vector<pb::Reviewer>()) {
    const auto profile = resolve_reviewer_role(roles, reviewer);
    if (profile) continue;
    members.push_back(
        {.role = inference::PipelineRole::reviewer(reviewer.reviewer_id).canonical_name(),
         .profile_id = reviewer.profile_id,
         .error = fmt::format("reviewer role resolution: {}", profile.error().message())});
  }
  memory_ops_->pipelines.set(shard_, {.shard_id = shard_,
                                      .gated = is_gated,
                                      .reason = reason_,
                                      .members = std::move(members),
                                      .updated_us = now_us});

  auto propagation = memory_ops_->propagations.get(shard_).value_or(pb::ConfigPropagationInfo());
  propagation.shard_id = shard_;
  propagation.latest_replicated_version = roles.version();
  propagation.last_error = reason_;
  if (!is_gated) {
    propagation.applied_version = roles.version();
    propagation.last_applied_at_us = now_us;
  }
  memory_ops_->propagations.set(shard_, std::move(propagation));
}

}  // namespace kelbrant::enrich
