#include "cli/serve.h"

#include <csignal>
#include <cstdlib>
#include <memory>
#include <ranges>
#include <string_view>
#include <utility>

#include <fmt/format.h>
#include <sys/resource.h>
#include <unistd.h>

#include "base/log.h"
#include "cli/config/file.h"
#include "cli/serve_args.h"
#include "node/bare_node.h"
#include "node/cluster_node.h"
#include "node/console_server.h"
#include "node/node_metrics.h"
#include "settings/startup.h"

namespace kelbrant::cli {
namespace {

// Allows as many connections as the system permits, and survives writes to broken ones.
void prepare_process() {
  rlimit descriptors{};
  if (getrlimit(RLIMIT_NOFILE, &descriptors) == 0) {
    descriptors.rlim_cur = descriptors.rlim_max;
    setrlimit(RLIMIT_NOFILE, &descriptors);
  }
  std::signal(SIGPIPE, SIG_IGN);
}

ExitStatus refuse(std::string_view reason, ExitStatus status = kUsageError) {
  for (const auto line : std::views::split(reason, '\n')) {
    log_line("kelbrant serve: {}", std::string_view(line));
  }
  return status;
}

// Null if it cannot listen at the address. The node then runs without a console.
std::shared_ptr<node::ConsoleServer> start_console(const std::string& address,
                                                   std::string_view node_url) {
  auto console = node::ConsoleServer::start(address, node::console_assets(), node_url);
  if (console) {
    progress_line("kelbrant serve: admin UI on http://{}", address);
    const auto metrics = std::make_shared<node::NodeMetrics>();  // until the node has its own
    (*console)->serve_metrics([metrics] { return metrics->page(); });
    return *console;
  }
  log_line("kelbrant serve: admin UI failed: {}. The node runs without its console",
           console.error().message());
  return nullptr;
}

Result<std::unique_ptr<edge::Server>> start(node::Node& node) {
  TRY(node.config.cluster.names_a_cluster() ? node::open_cluster_node(node)
                                            : node::open_bare_node(node));
  return node::bring_up(node);
}

// Ends the process if the node cannot serve, without waiting for the threads that were started: one
// may be asking a model, which can take minutes. What is stored survives that as it does a kill.
[[noreturn]] void serve(node::NodeConfig config, std::shared_ptr<node::ConsoleServer> console) {
  node::Node node(std::move(config));
  node.console = std::move(console);
  const auto server = start(node);
  while (server) ::pause();
  const Error& error = server.error();
  std::_Exit(
      refuse(error.message(), error.code() == Error::kInvalidArgument ? kUsageError : kFailure));
}

}  // namespace

ExitStatus run_serve(Words words) {
  begin_log_lines_with_time();
  prepare_process();
  const auto flags = extract_config_flag(words);
  if (!flags) return refuse(flags.error().message());
  const auto loaded = load_and_apply_config(flags->path);
  if (!loaded) return refuse(loaded.error().message());
  progress_line("kelbrant serve: {}", *loaded);
  for (const settings::InvalidValue& variable : settings::wrong_variables()) {
    log_line("kelbrant serve: {} — using the default", variable.message());
  }
  auto args = ServeArgs::parse(flags->rest);
  if (!args) return refuse(args.error().message());
  std::shared_ptr<node::ConsoleServer> console;
  if (args->ui_listen) {
    const std::string_view scheme = args->cluster.has_tls() ? "https" : "http";
    console = start_console(*args->ui_listen, fmt::format("{}://{}", scheme, args->listen));
  }
  if (!args->minimal && !args->cluster.names_a_cluster()) {
    args->cluster.stand_alone(args->listen);
    progress_line(
        "kelbrant serve: no cluster flags — starting a self-hosted single-node cluster (meta group "
        "+ full memory pipeline). Pass --minimal for the bare engine.");
  }

  serve({std::move(args->cluster), args->data_dir, args->listen, std::move(args->flags)},
        std::move(console));
}

}  // namespace kelbrant::cli
