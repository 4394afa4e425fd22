#include "base/debug_sink.h"

namespace kelbrant {
namespace {

class NoopSink final : public DebugSink {
 public:
  void emit(DebugRecord) override {}
};

}  // namespace

// Never destroyed: threads may still report while the process ends.
std::shared_ptr<DebugSink> noop_sink() {
  static const auto& sink = *new std::shared_ptr<DebugSink>(std::make_shared<NoopSink>());
  return sink;
}

}  // namespace kelbrant
