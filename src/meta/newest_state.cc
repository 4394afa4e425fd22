#include "meta/newest_state.h"

#include <utility>

#include <fmt/core.h>

namespace kelbrant::meta {

edge::Result<> catch_up(const MetaGroup* group) {
  if (!group) return {};
  if (const auto caught_up = group->proposer->catch_up(); !caught_up) {
    return fail(edge::unavailable(
        fmt::format("the cluster's newest state cannot be read: {}", caught_up.error().text)));
  }
  return {};
}

edge::Result<pb::MetaReply> propose(const MetaGroup& group, std::string_view context,
                                    const pb::MetaCommand& command, edge::StatusCode unclear) {
  auto reply = group.proposer->propose_with_reply(command);
  if (reply) return std::move(*reply);
  return fail(edge::Status(unclear, fmt::format("{}: {}", context, reply.error().text)));
}

}  // namespace kelbrant::meta
