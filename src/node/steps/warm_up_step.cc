// Has the embedding model loaded before the first client needs it.

#include <chrono>

#include "base/threads/periodic_thread.h"
#include "exec/search/inference.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

constexpr int kAttempts = 60;

StartResult<> warm_up(Node& node) {
  const auto inference = node.handles.find<exec::search::SearchInference>();
  if (!inference) return {};
  node.keep<PeriodicThread>(
      "kelbrant-warm-up",
      [inference, attempts = 0]() mutable -> std::optional<std::chrono::nanoseconds> {
        if (inference->can_embed() && inference->embed("warm-up")) return std::nullopt;
        if (++attempts == kAttempts) return std::nullopt;
        return std::chrono::seconds(2);
      });
  return {};
}

}  // namespace

StepFile warm_up_step() { return {Step::kWarmUp, Runs::kInClusters, warm_up}; }

}  // namespace kelbrant::node
