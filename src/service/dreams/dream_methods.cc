// Starting dreams, and seeing how they fare. The pool of the group's shard works on them.

#include <functional>
#include <memory>
#include <utility>

#include <fmt/core.h>

#include "dream/jobs.h"
#include "dream/policy.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "storage/uuid.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {
namespace {

using graph::Uuid16;

constexpr size_t kMaxParams = 4096;

class Dreams {
 public:
  explicit Dreams(const Collaborators& node)
      : coordinator_(node.coordinator),
        policies_(std::make_shared<const dream::DreamPolicies>(node.meta, node.settings)) {}

  // Does not wait for the job.
  edge::Result<pb::TriggerDreamResponse> trigger(const edge::Call& call,
                                                 pb::TriggerDreamRequest request) const {
    TRY(require_group("TriggerDream", request.group_id));
    const auto op = std::to_underlying(request.op);
    TRY(require(op >= 0 && op <= std::to_underlying(pb::DreamOp::kContradiction),
                fmt::format("TriggerDream: unknown DreamOp discriminant {}", op)));
    TRY(require(request.params.size() <= kMaxParams,
                fmt::format("TriggerDream: params may have at most {} bytes", kMaxParams)));
    const auto engine =
        TRY(route_group(call, *coordinator_, "TriggerDream", request.group_id, Access::kWrite));
    const Uuid16 job = storage::random_uuid();
    const auto queued = dream::enqueue(*engine, *policies_,
                                       {.uuid = job,
                                        .group_id = request.group_id,
                                        .op = request.op,
                                        .params = std::move(request.params)});
    if (!queued && queued.error().code() == Error::kFailedPrecondition) {
      return fail(edge::failed_precondition("dream scope is immutable: group:" + request.group_id));
    }
    TRY(queued);
    return pb::TriggerDreamResponse{.job_uuid = job.to_bytes(), .state = pb::DreamState::kPending};
  }

  edge::Result<pb::GetDreamStatusResponse> status(const edge::Call& call,
                                                  const pb::GetDreamStatusRequest& request) const {
    const auto job = Uuid16::from_bytes(request.job_uuid);
    TRY(require(job.has_value(), "GetDreamStatus: job_uuid must be 16 bytes"));
    const auto engine =
        TRY(route_group(call, *coordinator_, "GetDreamStatus", request.group_id, Access::kRead));
    TRY(begin_read(*engine));
    const auto row = TRY(
        in_context("dream job read", graph::get_dream_job(engine->store(), engine->shard(), *job)));
    if (!row || !may_see(call, *row)) return pb::GetDreamStatusResponse{};
    return pb::GetDreamStatusResponse{.found = true,
                                      .state = row->state,
                                      .tokens_spent = row->tokens_spent,
                                      .attempt = row->attempt};
  }

 private:
  // The request's group only routes the call. The caller's rights must cover the job's group.
  static bool may_see(const edge::Call& call, const pb::DreamJob& job) {
    if (!call.attachment<authz::VisibilityFilter>()) return true;
    const std::string* const group = job.scope ? job.scope->target.group_id() : nullptr;
    return group && covers_group(call, *group);
  }

  const std::shared_ptr<Coordinator> coordinator_;
  const std::shared_ptr<const dream::DreamPolicies> policies_;
};

}  // namespace

void dream_methods(const Collaborators& node, edge::Routes& routes) {
  const Dreams dreams(node);
  routes.add(pb::MemoryService::kTriggerDream, std::bind_front(&Dreams::trigger, dreams));
  routes.add(pb::MemoryService::kGetDreamStatus, std::bind_front(&Dreams::status, dreams));
}

}  // namespace kelbrant::service
