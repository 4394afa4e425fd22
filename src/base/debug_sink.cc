#include "base/debug_sink.h"

#include <utility>

#include "base/threads/mutex.h"

namespace kelbrant {
namespace {

class NoopSink final : public DebugSink {
 public:
  void emit(DebugRecord) override {}
};

struct GlobalSink {
  SharedMutex mutex;
  std::shared_ptr<DebugSink> sink GUARDED_BY(mutex) = noop_sink();
};

// Threads may still report while the process ends, so neither this nor the no-op sink is ever
// destroyed.
GlobalSink& installed() {
  static auto& global = *new GlobalSink;
  return global;
}

}  // namespace

int64_t us_since(std::chrono::steady_clock::time_point start) {
  const auto duration = std::chrono::steady_clock::now() - start;
  return std::chrono::duration_cast<std::chrono::microseconds>(duration).count();
}

std::shared_ptr<DebugSink> noop_sink() {
  static const auto& sink = *new std::shared_ptr<DebugSink>(std::make_shared<NoopSink>());
  return sink;
}

std::shared_ptr<DebugSink> global_sink() {
  GlobalSink& global = installed();
  const ReadLock lock(global.mutex);
  return global.sink;
}

void install_global_sink(std::shared_ptr<DebugSink> sink) {
  GlobalSink& global = installed();
  const WriteLock lock(global.mutex);
  global.sink = std::move(sink);
}

}  // namespace kelbrant
