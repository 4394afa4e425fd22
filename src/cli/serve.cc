#include "cli/serve.h"

#include <csignal>
#include <string_view>

#include <sys/resource.h>

#include "base/heap.h"
#include "base/log.h"
#include "cli/config/file.h"
#include "cli/serve_args.h"
#include "node/bare_server.h"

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
      node::run_bare_server({args->cluster, args->data_dir, args->listen});
  return refuse(error.message(), error.is_configuration() ? kUsageError : kFailure);
}

}  // namespace kelbrant::cli
