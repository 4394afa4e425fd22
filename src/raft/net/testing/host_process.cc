#include "raft/net/testing/host_process.h"

#include <atomic>
#include <chrono>
#include <sstream>
#include <utility>
#include <vector>

#include <unistd.h>

#include "base/testing/test.h"
#include "base/threads/thread.h"
#include "exec/replica/testing/commands.h"
#include "raft/net/testing/test_host.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;

// The texts and numbers travel in a record that happens to have room for both.
wire::Method<pb::RaftMessage, pb::RaftMessage, wire::Streaming::kNone> control(
    std::string_view path) {
  return {path};
}
constexpr std::string_view kSetPeer = "/kelbrant.test.Host/SetPeer";
constexpr std::string_view kWrite = "/kelbrant.test.Host/Write";
constexpr std::string_view kLeads = "/kelbrant.test.Host/Leads";
constexpr std::string_view kState = "/kelbrant.test.Host/State";
constexpr std::string_view kMeasure = "/kelbrant.test.Host/Measure";
constexpr std::string_view kHasCompacted = "/kelbrant.test.Host/HasCompacted";

std::shared_ptr<const NodeTls> tls_for(const std::string& mode, const std::string& dir) {
  if (mode == "off") return nullptr;
  if (mode == "auto") {
    return must(NodeTls::load_or_mint_auto(dir + "/tls", "test", default_sans({}, {}), true));
  }
  return must(NodeTls::from_files(mode + "/node.crt", mode + "/node.key", mode + "/ca.crt"));
}

edge::Result<std::string> state_of(const TestHost& host, GroupId group) {
  if (const auto read = host->get(group)->read_index(2s); !read) {
    return fail(edge::unavailable(read.error().message()));
  }
  std::string text = std::to_string(exec::counted_commands(host.store(group), group));
  for (const std::string& command : exec::stored_commands(host.store(group))) {
    text += '\n' + command.substr(0, 40);
  }
  return text;
}

double measure(const TestHost& host, GroupId group, int writers) {
  constexpr auto kTime = 200ms;
  const pb::RaftCommand command = text_command(group, Bytes(96, 'c'));
  std::atomic<uint64_t> answered = 0;
  const auto start = std::chrono::steady_clock::now();
  std::vector<Thread> threads;
  for (int i = 0; i < writers; ++i) {
    threads.emplace_back("writer", [&] {
      for (; std::chrono::steady_clock::now() - start < kTime; ++answered) {
        must(host->propose(group, command));
      }
    });
  }
  threads.clear();
  return answered / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

CHILD_MAIN(raft_host) {
  TestHostOptions options{.voters = {}, .tls = tls_for(args[2], args[1])};
  std::istringstream voters(args[3]);
  for (NodeId voter; voters >> voter;) options.voters.push_back(voter);
  const TestHost host(std::stoull(args[0]), args[1], options);

  edge::Routes routes;
  const auto serve = [&](std::string_view path, auto answer) {
    routes.add(
        control(path),
        [answer](edge::Call&, const pb::RaftMessage& request) -> edge::Result<pb::RaftMessage> {
          return pb::RaftMessage{.payload = TRY(answer(request.group_id, request.payload))};
        },
        {.max_request_bytes = 16 << 20});
  };
  using Answer = edge::Result<std::string>;
  serve(kSetPeer, [&](uint32_t node, const Bytes& address) -> Answer {
    host->peers()->set(node, address);
    return "";
  });
  serve(kWrite, [&](GroupId group, const Bytes& text) -> Answer {
    TRY(host.write(group, text));
    return "";
  });
  serve(kLeads, [&](GroupId group, const Bytes&) -> Answer {
    return host->is_leader(group) ? "yes" : "no";
  });
  serve(kState, [&](GroupId group, const Bytes&) { return state_of(host, group); });
  serve(kMeasure, [&](GroupId group, const Bytes& writers) -> Answer {
    return std::to_string(measure(host, group, std::stoi(writers)));
  });
  serve(kHasCompacted, [&](GroupId group, const Bytes&) -> Answer {
    return must(host->get(group)->status()).image_bytes > 0 ? "yes" : "no";
  });
  edge::Listener listener = must(edge::Listener::bind("127.0.0.1:0"));
  const std::string control_address = listener.address();
  const auto server = must(edge::Server::start(std::move(listener), std::move(routes)));
  report_line(host.address());
  report_line(control_address);
  while (true) ::pause();
}

}  // namespace

HostProcess::HostProcess(NodeId node, std::string dir, const HostProcessOptions& options)
    : process_(ChildProcess::call(
          "raft_host", {std::to_string(node), std::move(dir), options.tls, options.voters})),
      address_(process_.read_line().value()),
      control_(process_.read_line().value()) {}

edge::Result<std::string> HostProcess::ask(std::string_view what, uint32_t number,
                                           const std::string& text) const {
  return TRY(control_.call(control(what), {.group_id = number, .payload = text}, {.timeout = 1min}))
      .payload;
}

void HostProcess::set_peer(NodeId node, const std::string& address) const {
  must(ask(kSetPeer, node, address));
}

edge::Result<> HostProcess::write(GroupId group, const std::string& text) const {
  TRY(ask(kWrite, group, text));
  return {};
}

bool HostProcess::leads(GroupId group) const { return must(ask(kLeads, group)) == "yes"; }

std::optional<HostProcess::State> HostProcess::state(GroupId group) const {
  const auto text = ask(kState, group);
  if (!text) return std::nullopt;
  const size_t end = std::min(text->find('\n'), text->size());
  return State{text->substr(end), std::stoull(text->substr(0, end))};
}

double HostProcess::writes_per_second(GroupId group, int writers) const {
  return std::stod(must(ask(kMeasure, group, std::to_string(writers))));
}

bool HostProcess::has_compacted(GroupId group) const {
  return must(ask(kHasCompacted, group)) == "yes";
}

}  // namespace kelbrant::raft
