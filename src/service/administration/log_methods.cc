// The debug logs of the whole cluster, through any node: that asks the others in the caller's name.

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include <fmt/core.h>

#include "logs/debug_log.h"
#include "logs/event_pages.h"
#include "service/cluster_peers.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "wire/pb/debug_log.h"

namespace kelbrant::service {
namespace {

using logs::EventFilter;
using logs::LogCursor;
using pb::LogService;

constexpr std::chrono::seconds kPeerTimeout(5);

class Logs {
 public:
  explicit Logs(const Collaborators& node)
      : log_(node.debug_log), delegations_(node.delegations), peers_(ClusterPeers::of(node)) {}

  edge::Result<pb::GetLogsResponse> list(edge::Call& call,
                                         const pb::GetLogsRequest& request) const {
    constexpr uint32_t kPage = 100, kLargestPage = 500;
    const size_t limit = std::min(request.limit == 0 ? kPage : request.limit, kLargestPage);
    LogCursor from = LogCursor::parse(request.cursor);
    const auto own = from.positions.find(log_->node_id());
    const bool is_own_read = own != from.positions.end() && own->second == 0;

    pb::GetLogsResponse reply;
    std::vector<logs::NodePage> pages;
    if (!is_own_read) {
      std::optional<uint64_t> before;
      if (own != from.positions.end()) before = own->second;
      pages.push_back(TRY(read_own(request.filter, before, limit)));
      reply.dropped_events = log_->store() ? log_->store()->dropped_total() : 0;
    }
    if (!peers_ || request.local_only) {
      if (pages.empty()) return reply;
      reply.events = std::move(pages.front().events);
      if (pages.front().next != 0) {
        reply.next_cursor =
            LogCursor{.positions = {{log_->node_id(), pages.front().next}}}.encode();
      }
      return reply;
    }

    forget_nodes_that_left(from);
    const auto make_request = [&](raft::NodeId peer) -> std::optional<pb::GetLogsRequest> {
      pb::GetLogsRequest question{
          .filter = request.filter, .limit = static_cast<uint32_t>(limit), .local_only = true};
      if (const auto position = from.positions.find(peer); position != from.positions.end()) {
        if (position->second == 0) return std::nullopt;
        question.cursor = LogCursor{.positions = {*position}}.encode();
      }
      return question;
    };
    for (auto& [peer, answer] :
         peers_->ask_each(CallerCredentials(call, delegations_), LogService::kGetLogs, make_request,
                          {.timeout = kPeerTimeout, .stop = call.stop_token()})) {
      if (!answer) {
        reply.unreachable_nodes.push_back(peer);
        continue;
      }
      reply.dropped_events += answer->dropped_events;
      pages.push_back({.node_id = peer,
                       .events = std::move(answer->events),
                       .next = LogCursor::parse(answer->next_cursor).positions[peer]});
    }
    logs::MergedPage merged = logs::merge_pages(std::move(from), std::move(pages), limit);
    reply.events = std::move(merged.events);
    reply.next_cursor = std::move(merged.next_cursor);
    return reply;
  }

  edge::Result<pb::GetLogEventResponse> event(edge::Call& call,
                                              const pb::GetLogEventRequest& request) const {
    const uint64_t node = request.node_id;
    if (node != log_->node_id()) return event_of_peer(call, request);
    const storage::LogStore& store = *TRY(find_store());
    const auto id = storage::Uuid16::from_bytes(request.event_id);
    if (!id) return fail(edge::invalid_argument("event_id must be 16 bytes"));
    const auto payload = TRY(in_context("debug-log payload", store.payload(*id)));
    if (!payload) return pb::GetLogEventResponse{.payload_expired = true};
    return in_context("payload decode", wire::decode<pb::GetLogEventResponse>(*payload));
  }

  edge::Result<pb::ClearLogsResponse> clear(edge::Call& call,
                                            const pb::ClearLogsRequest& request) const {
    return remove<pb::ClearLogsResponse>(call, "clear", LogService::kClearLogs, request,
                                         [](storage::LogStore& store) { return store.clear(); });
  }

  edge::Result<pb::TruncateLogsResponse> truncate(edge::Call& call,
                                                  const pb::TruncateLogsRequest& request) const {
    return remove<pb::TruncateLogsResponse>(
        call, "truncate", LogService::kTruncateLogs, request,
        [&](storage::LogStore& store) { return store.truncate(request.keep_last); });
  }

 private:
  edge::Result<storage::LogStore*> find_store() const {
    if (log_->store()) return log_->store();
    return fail(edge::failed_precondition("this node has no debug-log store"));
  }

  // Empty without a store.
  edge::Result<logs::NodePage> read_own(const std::optional<pb::LogFilter>& filter,
                                        std::optional<uint64_t> before, size_t limit) const {
    if (!log_->store()) return logs::NodePage{.node_id = log_->node_id()};
    return in_context("debug-log scan", logs::read_page(*log_->store(), log_->node_id(),
                                                        EventFilter(filter), before, limit));
  }

  // Drops nodes that have left from the cursor, or else a listing would wait for them without end.
  void forget_nodes_that_left(LogCursor& cursor) const {
    const std::vector<pb::NodeInfo> others = peers_->others();
    std::erase_if(cursor.positions, [&](const auto& entry) {
      return entry.first != log_->node_id() &&
             std::ranges::find(others, entry.first, &pb::NodeInfo::node_id) == others.end();
    });
  }

  edge::Result<pb::GetLogEventResponse> event_of_peer(edge::Call& call,
                                                      const pb::GetLogEventRequest& request) const {
    const uint64_t node = request.node_id;
    if (!peers_) {
      return fail(edge::unavailable(fmt::format(
          "event payload lives on node {} and this node has no cluster context", node)));
    }
    const std::vector<pb::NodeInfo> others = peers_->others();
    const auto peer = std::ranges::find(others, node, &pb::NodeInfo::node_id);
    if (peer == others.end()) {
      return fail(edge::unavailable(fmt::format("node {} is not in the cluster directory", node)));
    }
    auto reply = peers_->ask(CallerCredentials(call, delegations_), *peer, LogService::kGetLogEvent,
                             request, {.timeout = kPeerTimeout, .stop = call.stop_token()});
    if (reply) return std::move(*reply);
    const edge::Status& why = reply.error();
    if (why.code == edge::StatusCode::kDeadlineExceeded) {
      return fail(edge::unavailable(fmt::format("node {} timed out", node)));
    }
    const bool is_away = why.code == edge::StatusCode::kUnavailable;
    return fail(edge::unavailable(
        fmt::format("node {}{}: {}", node, is_away ? " unreachable" : "", why.text)));
  }

  // Deletes events on this node, and only if that succeeds, on the others.
  template <typename Reply, typename Method, typename Request, typename Remove>
  edge::Result<Reply> remove(edge::Call& call, std::string_view what, Method method,
                             Request request, Remove remove_here) const {
    Reply reply;
    reply.deleted_per_node[log_->node_id()] =
        TRY(in_context(fmt::format("debug-log {}", what), remove_here(*TRY(find_store()))));
    if (!peers_ || request.local_only) return reply;
    request.local_only = true;
    for (const auto& [peer, answer] :
         peers_->ask_all(CallerCredentials(call, delegations_), method, request,
                         {.timeout = kPeerTimeout, .stop = call.stop_token()})) {
      if (!answer) {
        reply.failed_nodes.push_back(peer);
        continue;
      }
      for (const auto& [node, count] : answer->deleted_per_node) {
        reply.deleted_per_node[node] = count;
      }
    }
    return reply;
  }

  const std::shared_ptr<logs::DebugLog> log_;
  const std::shared_ptr<const authz::DelegationStore> delegations_;
  const std::shared_ptr<const ClusterPeers> peers_;  // null without a cluster
};

}  // namespace

void log_methods(const Collaborators& node, edge::Routes& routes) {
  if (!node.debug_log) return;
  const auto logs = std::make_shared<const Logs>(node);
  routes.add(LogService::kGetLogs, std::bind_front(&Logs::list, logs));
  routes.add(LogService::kGetLogEvent, std::bind_front(&Logs::event, logs));
  routes.add(LogService::kClearLogs, std::bind_front(&Logs::clear, logs));
  routes.add(LogService::kTruncateLogs, std::bind_front(&Logs::truncate, logs));
}

}  // namespace kelbrant::service
