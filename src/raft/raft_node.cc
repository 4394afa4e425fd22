#include "raft/raft_node.h"

#include <algorithm>
#include <string_view>
#include <thread>
#include <utility>

#include <fmt/core.h>

#include "raft/driver/driver.h"
#include "wire/codec.h"

namespace kelbrant::raft {
namespace {

// Posts a request made of the arguments and a reply, and waits for the answer.
template <typename Request, typename T, typename... Args>
Result<T> ask(const Inbox& inbox, Args&&... args) {
  Awaited<T> answer;
  inbox.post(Request{std::forward<Args>(args)..., answer.reply()});
  return answer.wait();
}

}  // namespace

RaftNode::RaftNode(const GroupParts& parts)
    : node_id_(parts.node),
      group_id_(parts.group),
      is_meta_group_(parts.applier->is_meta_group()),
      inbox_(parts.mailbox.inbox()) {}

RaftNode::~RaftNode() {
  stop_and_join();
  // A callback held the last reference, so the joining is left to a thread that can wait.
  if (group_of_this_thread == status_.get()) std::thread([driver = std::move(driver_)] {}).detach();
}

Result<std::shared_ptr<RaftNode>> RaftNode::spawn(GroupParts parts) {
  std::shared_ptr<RaftNode> node(new RaftNode(parts));
  auto driver = TRY(RaftDriver::create(std::move(parts), node->status_));
  auto thread = Thread::try_start(
      fmt::format("dod-raft-{}-{}", node->group_id_, node->node_id_),
      [driver = std::move(driver)]() mutable { std::exchange(driver, nullptr)->run(); });
  node->driver_ = TRY(in_context("spawn owner thread", std::move(thread)));
  return node;
}

Result<Applied> RaftNode::propose_meta(const pb::MetaCommand& command) const {
  Awaited<Applied> answer;
  propose_meta(command, answer.reply());
  return answer.wait();
}

void RaftNode::propose_meta(const pb::MetaCommand& command, Reply<Applied> reply) const {
  if (!is_meta_group_) {
    return reply.send(fail(Error::rejected("Meta command cannot target a non-meta group")));
  }
  // Once committed, a command that cannot be read would stop every member's state machine.
  if (const wire::CheckReport report = wire::check(command); !report.readable()) {
    return reply.send(fail(Error::rejected(report.message())));
  }
  inbox_.post(msg::Propose{wire::encode(command), std::move(reply)});
}

void RaftNode::propose_data(const pb::EffectsBatch& batch, Reply<Applied> reply,
                            pb::WriteOrigin origin) const {
  struct Refusals {
    std::string_view of_group;
    std::string_view of_origin;
  };
  constexpr Refusals kRefusals[] = {
      // by origin
      {"Effects command cannot target a non-data group",
       "ordinary data proposal rejects privileged write origin"},
      {"Pack install command cannot target a non-data group",
       "pack install proposal requires WRITE_ORIGIN_PACK_INSTALL"},
      {"Pack cleanup command cannot target a non-data group",
       "pack cleanup proposal requires WRITE_ORIGIN_PACK_CLEANUP"},
  };
  const auto& [of_group, of_origin] = kRefusals[std::to_underlying(origin)];
  if (is_meta_group_) return reply.send(fail(Error::rejected(std::string(of_group))));
  if (batch.write_origin != origin) {
    return reply.send(fail(Error::rejected(std::string(of_origin))));
  }
  inbox_.post(msg::Propose{wire::encode(batch), std::move(reply)});
}

Result<Index> RaftNode::read_index(std::chrono::nanoseconds timeout, Reader reader) const {
  const Instant now = std::chrono::steady_clock::now();
  timeout = std::min(timeout, (Instant::max() - now) / 2);
  Awaited<Index> answer;
  inbox_.post(msg::ReadIndex{now + timeout, reader, answer.reply()});
  // The driver itself may wait, for a disk that does not answer.
  if (!answer.arrives_within(timeout)) return fail(Error(Error::Kind::kReadIndexTimeout));
  return answer.wait();
}

Result<ConfState> RaftNode::propose_conf_change(DodConfChange change) const {
  return ask<msg::ConfChange, ConfState>(inbox_, change);
}

Result<> RaftNode::campaign() const { return ask<msg::Campaign, void>(inbox_); }

Result<> RaftNode::transfer_leader(NodeId target) const {
  return ask<msg::TransferLeader, void>(inbox_, target);
}

Result<Index> RaftNode::compact() const { return ask<msg::Compact, Index>(inbox_); }

Result<Status> RaftNode::status() const { return ask<msg::GetStatus, Status>(inbox_); }

Result<ConfState> RaftNode::conf_state() const { return ask<msg::GetConfState, ConfState>(inbox_); }

void RaftNode::stop_and_join() {
  inbox_.post(msg::Stop{});
  if (group_of_this_thread == status_.get()) return;
  std::call_once(joined_, [this] { driver_.join(); });
}

}  // namespace kelbrant::raft
