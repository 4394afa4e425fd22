// Has an episode enriched again, if it has failed or the prompts have changed since.

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "enrich/replay.h"
#include "graph/queues/checkpoints.h"
#include "graph/records.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "storage/uuid.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using graph::Uuid16;

class Replays {
 public:
  explicit Replays(const Collaborators& node)
      : coordinator_(node.coordinator), prompts_(node.prompts) {}

  edge::Result<pb::ReplayEnrichmentResponse> replay(
      const edge::Call& call, const pb::ReplayEnrichmentRequest& request) const {
    const std::optional<Uuid16> episode = storage::parse_uuid(request.episode_uuid);
    TRY(require(episode.has_value(), "episode_uuid is not a valid uuid"));
    // An administrator's right covers the whole cluster, whatever its subject is.
    const auto engine = TRY(coordinator_->route(request.group_id, Access::kWrite));
    const enrich::StageVersions current = enrich::current_stage_versions(*prompts_);
    const auto no_episode = [&] {
      return fail(edge::not_found("no episode " + request.episode_uuid));
    };

    rivize::Txn txn = TRY(begin_read(*engine));
    const auto read = TRY(
        in_context("reading checkpoint failed", graph::read_checkpoint(engine->at(txn), *episode)));
    if (!read) return no_episode();
    // Enriched again, a turn that was deleted would come back.
    const auto plan_of = [&](const graph::ShardView& at,
                             const pb::EnrichCheckpoint& checkpoint) -> Result<Plan> {
      Plan plan(checkpoint, current);
      if (static_cast<pb::EnrichState>(checkpoint.stage) > pb::EnrichState::kContextRetrieved) {
        if (!TRY(graph::has_node(at, *episode))) {
          plan.rewind.reset();
          if (plan.state == pb::EnrichState::kFailed) plan.rewind = {pb::EnrichState::kEnriched};
        }
      }
      return plan;
    };
    const Plan plan = TRY(in_context("reading turn failed", plan_of(engine->at(txn), *read)));
    if (request.dry_run || !plan.rewind) return plan.answer(true);

    // By now the episode may have moved on. What counts is how it is inside the write gate.
    std::optional<Plan> committed_plan;
    const auto rewind = [&](exec::Batch& batch) -> Result<> {
      auto stored = TRY(graph::read_checkpoint(batch.at, *episode));
      committed_plan.reset();
      if (stored) committed_plan = TRY(plan_of(batch.at, *stored));
      if (committed_plan && committed_plan->rewind) {
        enrich::rewind_episode(batch, {*episode, *std::move(stored)}, *committed_plan->rewind,
                               current);
      }
      return {};
    };
    TRY(in_context("rewind commit failed",
                   engine->commit(writer_for(call, request.group_id), rewind)));
    if (!committed_plan) return no_episode();
    return committed_plan->answer(!committed_plan->rewind);
  }

 private:
  struct Plan {
    Plan(const pb::EnrichCheckpoint& checkpoint, const enrich::StageVersions& current)
        : state(checkpoint.state),
          outdated(enrich::outdated_stages(checkpoint.stage_prompt_versions, current)),
          rewind(enrich::effective_rewind(state, outdated)) {}

    pb::ReplayEnrichmentResponse answer(bool dry_run) const {
      return {.outdated_stages = outdated,
              .rewound_to = rewind ? rewind->target : state,
              .dry_run = dry_run};
    }

    pb::EnrichState state;
    std::vector<uint32_t> outdated;
    std::optional<enrich::Rewind> rewind;
  };

  const std::shared_ptr<Coordinator> coordinator_;
  const std::shared_ptr<const inference::PromptRegistry> prompts_;
};

}  // namespace

void replay_methods(const Collaborators& node, edge::Routes& routes) {
  routes.add(pb::AdminService::kReplayEnrichment, [replays = std::make_shared<Replays>(node)](
                                                      const edge::Call& call, const auto& request) {
    return replays->replay(call, request);
  });
}

}  // namespace kelbrant::service
