#include "cli/serve.h"

#include <csignal>
#include <memory>
#include <string_view>
#include <utility>

#include <sys/resource.h>
#include <unistd.h>

#include "base/heap.h"
#include "base/log.h"
#include "cli/config/file.h"
#include "cli/serve_args.h"
#include "node/bare_node.h"

namespace kelbrant::cli {
namespace {

// What the whole process needs from the system to serve many callers for a long time.
void prepare_process() {
  keep_freed_memory();
  rlimit descriptors{};
  if (getrlimit(RLIMIT_NOFILE, &descriptors) == 0) {
    descriptors.rlim_cur = descriptors.rlim_max;
    setrlimit(RLIMIT_NOFILE, &descriptors);
  }
  std::signal(SIGPIPE, SIG_IGN);
}

ExitStatus refuse(std::string_view reason, ExitStatus status = kUsageError) {
  log_line("kelbrant serve: {}", reason);
  return status;
}

// Returns only if the node cannot serve.
node::StartResult<> serve(node::NodeConfig config) {
  node::Node node(std::move(config));
  TRY(node::open_bare_node(node));
  const std::unique_ptr<edge::Server> server = TRY(node::bring_up(node));
  while (true) ::pause();
}

}  // namespace

ExitStatus run_serve(Words words) {
  prepare_process();
  const auto flags = extract_config_flag(words);
  if (!flags) return refuse(flags.error().message());
  const auto loaded = load_and_apply_config(flags->path);
  if (!loaded) return refuse(loaded.error().message());
  const auto args = ServeArgs::parse(flags->rest);
  if (!args) return refuse(args.error().message());
  if (!args->minimal || args->cluster.names_a_cluster()) {
    return refuse(
        "this version runs a bare single-shard engine only: pass --minimal, and no cluster flags");
  }
  progress_line("kelbrant serve: {}", *loaded);

  const node::StartError error =
      serve(node::NodeConfig{args->cluster, args->data_dir, args->listen}).error();
  return refuse(error.message(), error.is_configuration() ? kUsageError : kFailure);
}

}  // namespace kelbrant::cli
