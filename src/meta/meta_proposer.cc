#include "meta/meta_proposer.h"

#include <chrono>
#include <optional>
#include <string>
#include <utility>

#include "meta/rows.h"
#include "wire/codec.h"

namespace kelbrant::meta {
namespace {

using raft::Failure;
using raft::in_context;
using raft::Outcome;

// How long a caller waits for its own replica.
constexpr std::chrono::seconds kCatchUpTimeout{5};

}  // namespace

Outcome<pb::MetaReply> RaftMetaProposer::propose_with_reply(const pb::MetaCommand& command) {
  const auto applied = host_.propose(kMetaShard, pb::RaftCommand::meta(command));
  if (applied) {
    return in_context("decoding the meta apply reply failed",
                      wire::decode<pb::MetaReply>(applied->reply));
  }
  if (applied.error().kind() == raft::Error::Kind::kNotLeader) return forward(command);
  return fail(Failure{applied.error().message()});
}

Outcome<> RaftMetaProposer::catch_up() {
  const auto node = host_.get(kMetaShard);
  if (!node) return fail(Failure{"this node has no member of the meta group"});
  if (!node->shared_status().leader_id()) return fail(Failure{"meta leader unknown"});
  const auto caught_up = node->read_index(kCatchUpTimeout);
  if (!caught_up) return fail(Failure{caught_up.error().message()});
  return {};
}

Outcome<pb::MetaReply> RaftMetaProposer::forward(const pb::MetaCommand& command) {
  const auto node = host_.get(kMetaShard);
  const std::optional<raft::NodeId> leader =
      node ? node->shared_status().leader_id() : std::nullopt;
  if (!leader || leader == host_.node_id()) {
    return fail(Failure{"meta leader unknown (no redirect target)"});
  }
  auto answer = host_.forward_write(*leader, kMetaShard, pb::RaftCommand::meta(command));
  if (!answer) return fail(Failure{answer.error().text});
  pb::MetaReply* const reply = answer->reply.meta();
  if (!reply) return fail(Failure{"meta command produced a non-meta apply reply"});

  // Callers read back what they have changed. The command has succeeded even if this times out.
  (void)node->read_index(kCatchUpTimeout);
  return std::move(*reply);
}

}  // namespace kelbrant::meta
