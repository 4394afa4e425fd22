// What the node did, for those who want to know. People switch the capture on while it runs.

#include <chrono>

#include "base/log.h"
#include "base/threads/periodic_thread.h"
#include "logs/debug_log.h"
#include "node/bring_up.h"
#include "settings/resolver.h"

namespace kelbrant::node {
namespace {

void apply(const settings::Resolver& settings, logs::DebugLog& log) {
  log.configure(settings.get_bool("debug_log.enabled"),
                {.max_records = settings.get_u64("debug_log.max_events"),
                 .max_age_secs = settings.get_u64("debug_log.retention_secs")});
}

// For those who are handed no sink, as long as the node runs.
class ProcessSink {
 public:
  explicit ProcessSink(std::shared_ptr<DebugSink> sink) { install_global_sink(std::move(sink)); }
  ~ProcessSink() { install_global_sink(noop_sink()); }
  ProcessSink(const ProcessSink&) = delete;
  ProcessSink& operator=(const ProcessSink&) = delete;
};

StartResult<> offer_debug_log(Node& node) {
  auto store = storage::LogStore::open(node.config.data_dir + "/debug-log");
  if (!store) {
    log_line("kelbrant: debug-log store unavailable ({}); capture disabled",
             store.error().message());
  }
  const auto log = std::make_shared<logs::DebugLog>(*node.config.cluster.node_id,
                                                    std::move(store).value_or(nullptr));
  node.handles.add(log).add<DebugSink>(log);
  node.keep<ProcessSink>(log);
  node.keep<PeriodicThread>(
      "kelbrant-debug-log-settings",
      [settings = node.handles.require<settings::Resolver>(), log] {
        apply(*settings, *log);
        return std::chrono::seconds(1);
      },
      "spawn debug-log settings watcher");
  return {};
}

}  // namespace

StepFile debug_log_step() { return {Step::kDebugLog, Runs::kInClusters, offer_debug_log}; }

}  // namespace kelbrant::node
