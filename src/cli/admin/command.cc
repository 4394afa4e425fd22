#include "cli/admin/command.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include <fmt/core.h>

#include "base/env.h"
#include "base/files/file.h"
#include "base/log.h"
#include "base/text/text.h"
#include "cli/admin/options.h"
#include "cli/admin/reports.h"
#include "raft/net/node_tls.h"
#include "wire/client/channel.h"

namespace kelbrant::cli {
namespace {

using std::chrono::milliseconds;

template <typename T>
using Outcome = Result<T, std::string>;

// If SSL_CERT_FILE is set, only its certificates are trusted, as in calls to models.
Outcome<wire::ClientTls> client_tls() {
  const std::string path = env_text("SSL_CERT_FILE").value_or("");
  if (path.empty()) return wire::ClientTls();
  auto roots = FileSystem::real().read_file(path, 16 << 20);
  if (roots) return wire::ClientTls{.trusted_roots = std::move(*roots)};
  return fail(fmt::format("cannot read SSL_CERT_FILE {}: {}", path, roots.error().message()));
}

// Empty if the address is invalid.
std::optional<wire::Channel> channel_to(std::string_view address,
                                        const std::optional<wire::ClientTls>& tls) {
  std::string text(address);
  while (text.ends_with('/')) text.pop_back();
  auto node = raft::host_port(text);
  if (!node) node = raft::host_port(text + (tls ? ":443" : ":80"));
  if (!node || node->host.find_first_of(" /?#@") != std::string::npos) return std::nullopt;
  return wire::Channel(node->target(), {.connect_timeout = std::chrono::seconds(5), .tls = tls});
}

// Retries, as the node may still be starting.
Outcome<wire::Channel> connect(const std::string& address) {
  std::optional<wire::ClientTls> tls;
  if (address.starts_with("https://")) tls = TRY(client_tls());
  constexpr int kAttempts = 10;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    if (attempt > 0) std::this_thread::sleep_for(milliseconds(200));
    auto channel = channel_to(address, tls);
    if (!channel) return fail(fmt::format("cannot connect to {}: invalid URI", address));
    if (channel->connect(std::chrono::seconds(5))) return *std::move(channel);
  }
  return fail(fmt::format("cannot connect to {}: transport error", address));
}

// `what` is the call's name in messages.
template <typename Method, typename Request>
auto call(const AdminTarget& node, std::string_view what, Method method, const Request& request)
    -> Outcome<typename decltype(std::declval<wire::Channel>().call(method, request))::value_type> {
  const wire::Channel channel = TRY(connect(node.address));
  wire::CallOptions options;
  if (node.token) {
    const auto is_printable = [](char c) { return c >= ' ' && c <= '~'; };
    if (!std::ranges::all_of(*node.token, is_printable)) {
      return fail(std::string("invalid --token: not a valid HTTP header value"));
    }
    options.metadata.emplace_back("authorization", "Bearer " + *node.token);
  }
  auto reply = channel.call(method, request, options);
  if (!reply) {
    return fail(fmt::format("{} RPC failed ({}): {}", what, description_of(reply.error().code),
                            reply.error().text));
  }
  return *std::move(reply);
}

Outcome<std::string> wipe(const WipeArgs& args) {
  const std::string target = args.group ? fmt::format("group {}", quoted_text(*args.group))
                                        : "ALL groups on every owner shard";
  if (!args.confirm) {
    return fmt::format(
        "DRY RUN — would wipe {} on {}.\n"
        "This is destructive and irreversible. Re-run with --confirm to proceed.\n",
        target, args.node.address);
  }
  const pb::WipeNamespaceRequest request{.group_id = args.group.value_or(""), .confirm = true};
  return wipe_report(target,
                     TRY(call(args.node, "wipe", pb::AdminService::kWipeNamespace, request)));
}

Outcome<std::string> merge(const MergeArgs& args) {
  const pb::MergeEntitiesRequest request{.group_id = args.group,
                                         .winner_uuid = args.winner,
                                         .loser_uuids = args.losers,
                                         .reason = args.reason,
                                         .dry_run = !args.confirm,
                                         .confirm = args.confirm};
  return merge_report(TRY(call(args.node, "merge", pb::AdminService::kMergeEntities, request)));
}

template <typename Args>
ExitStatus run(std::string_view command, const Parsed<Args>& args,
               Outcome<std::string> (*perform)(const Args&)) {
  if (!args) return refuse(fmt::format("kelbrant {}: {}", command, args.error()), command);
  if (!*args) return print_help(command);
  const Outcome<std::string> report = perform(**args);
  if (report) return print(*report);
  log_line("kelbrant {}: {}", command, report.error());
  return kFailure;
}

}  // namespace

ExitStatus run_admin(Words words) {
  const std::string_view command = words.empty() ? "help" : words.front();
  if (command == "help" || command == "-h" || command == "--help") return print_help("admin");
  const Words rest = words.subspan(1);
  if (command == "wipe") return run("admin wipe", parse_wipe_args(rest), wipe);
  if (command == "merge-entities") {
    return run("admin merge-entities", parse_merge_args(rest), merge);
  }
  return refuse(fmt::format("kelbrant admin: unknown subcommand '{}'", command), "admin");
}

}  // namespace kelbrant::cli
