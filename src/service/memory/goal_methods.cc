// Goals: what an agent is after, under a key of its own. Each is an ordinary node.

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "base/hash/blake3.h"
#include "graph/attributes.h"
#include "graph/names.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {
namespace {

using graph::AclTag;
using graph::kStatus;
using graph::Uuid16;

constexpr std::string_view kGoalId = "goal_id";

bool is_reserved(std::string_view attribute) {
  return attribute == kStatus || attribute == kGoalId;
}

Uuid16 goal_uuid(std::string_view group_id, std::string_view goal_id) {
  Blake3 hash;
  hash.update("kelbrant.goal.v1").update(group_id).update(ByteView("", 1)).update(goal_id);
  return Uuid16::from_digest(hash.finalize());
}

// Shows the attributes that are texts; others were written by other means.
pb::GoalInfo goal_info_from_node(pb::NodeRecord node) {
  pb::GoalInfo goal{.goal_uuid = std::move(node.uuid), .title = std::move(node.name)};
  for (auto& [key, value] : node.attributes) {
    std::string* text = value.kind.string_value();
    if (!text) continue;
    if (key == kStatus) {
      goal.status = std::move(*text);
    } else if (key == kGoalId) {
      goal.goal_id = std::move(*text);
    } else {
      goal.attributes.insert_or_assign(key, std::move(*text));
    }
  }
  return goal;
}

class Goals {
 public:
  explicit Goals(std::shared_ptr<Coordinator> coordinator) : coordinator_(std::move(coordinator)) {}

  // Replaces the goal whole.
  edge::Result<pb::GoalInfo> upsert(const edge::Call& call, pb::UpsertGoalRequest request) const {
    TRY(require_group("UpsertGoal", request.group_id));
    TRY(require(!request.goal_id.empty(),
                "UpsertGoal: goal_id is required (it keys the goal node)"));
    const auto engine =
        TRY(route_group(call, *coordinator_, "UpsertGoal", request.group_id, Access::kWrite));

    const Uuid16 uuid = goal_uuid(request.group_id, request.goal_id);
    pb::NodeRecord node{.uuid = uuid.to_bytes(),
                        .name = std::move(request.title),
                        .group_id = request.group_id,
                        .acl_tag = AclTag::group_for(request.group_id).to_bytes()};
    for (auto& [key, value] : request.attributes) {
      if (!is_reserved(key)) node.attributes[key] = pb::PValue::string_value(std::move(value));
    }
    node.attributes[kStatus] = pb::PValue::string_value(std::move(request.status));
    node.attributes[kGoalId] = pb::PValue::string_value(std::move(request.goal_id));

    return goal_info_from_node(TRY(commit(
        call, *engine, request.group_id, [&](exec::Batch& batch) -> edge::Result<pb::NodeRecord> {
          node.labels = {batch.at.names().label_id(graph::labels::kGoal)};
          node.created_at_us = batch.created_at_us;
          TRY(batch.put(node));
          return node;
        })));
  }

  edge::Result<pb::GoalInfo> update_status(const edge::Call& call,
                                           pb::UpdateGoalStatusRequest request) const {
    TRY(require_group("UpdateGoalStatus", request.group_id));
    const auto uuid = Uuid16::from_bytes(request.goal_uuid);
    TRY(require(uuid.has_value(), "UpdateGoalStatus: goal_uuid must be 16 bytes"));
    const auto engine =
        TRY(route_group(call, *coordinator_, "UpdateGoalStatus", request.group_id, Access::kWrite));

    return goal_info_from_node(TRY(commit(
        call, *engine, request.group_id, [&](exec::Batch& batch) -> edge::Result<pb::NodeRecord> {
          auto node = TRY(graph::get_node(batch.at, *uuid));
          if (!node || !covers_group(call, node->group_id) ||
              !graph::has_label(*node, batch.at.names().label_id(graph::labels::kGoal))) {
            return fail(edge::not_found("UpdateGoalStatus: no goal exists with that uuid"));
          }
          node->attributes[kStatus] = pb::PValue::string_value(request.status);
          batch.add(pb::Effect::put_node(*node));
          return std::move(*node);
        })));
  }

  edge::Result<pb::ListGoalsResponse> list(edge::Call& call,
                                           const pb::ListGoalsRequest& request) const {
    const auto engine = TRY(coordinator_->route(request.group_id, Access::kRead));
    pb::ListGoalsResponse reply;
    for (pb::NodeRecord& node : TRY(visible_nodes(call, *engine, "list-goals read",
                                                  request.group_id, graph::labels::kGoal))) {
      pb::GoalInfo goal = goal_info_from_node(std::move(node));
      if (!request.status_filter.empty() && goal.status != request.status_filter) continue;
      reply.goals.push_back(std::move(goal));
    }
    return reply;
  }

 private:
  const std::shared_ptr<Coordinator> coordinator_;
};

}  // namespace

void goal_methods(const Collaborators& node, edge::Routes& routes) {
  const Goals goals(node.coordinator);
  routes.add(pb::MemoryService::kUpsertGoal, std::bind_front(&Goals::upsert, goals));
  routes.add(pb::MemoryService::kUpdateGoalStatus, std::bind_front(&Goals::update_status, goals));
  routes.add(pb::MemoryService::kListGoals, std::bind_front(&Goals::list, goals));
}

}  // namespace kelbrant::service
