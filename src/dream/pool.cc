#include "dream/pool.h"

#include <chrono>
#include <utility>

namespace kelbrant::dream {

DreamPool::DreamPool(DreamCollaborators with)
    : engine_(with.engine),
      roles_(with.roles),
      model_config_(with.model_config),
      clock_(*with.clock),
      worker_(std::move(with)),
      jobs_(engine_->store(), engine_->shard()) {}

Result<size_t> DreamPool::poll_once() {
  // A node that has just started does not know its models yet. Without them, dreams would pass over
  // for good what they were meant to think about.
  if (model_config_ && roles_->version() < model_config_->latest()) return 0;
  size_t moved = 0;
  for (const Uuid16& job : TRY(jobs_.find_runnable(clock_.now_us()))) {
    if (TRY(worker_.advance_once(job))) ++moved;
  }
  return moved;
}

DreamPoolThread::DreamPoolThread(DreamCollaborators with) {
  with.stop = stop_.get_token();
  const std::shared_ptr<exec::Engine> engine = with.engine;
  thread_.emplace(
      "kelbrant-dream-pool",
      [engine, pool = std::make_unique<DreamPool>(std::move(with))] {
        // What keeps this node from working on its jobs now may be over by the next time.
        if (engine->applier().is_leader()) (void)pool->poll_once();
        return std::chrono::seconds(1);
      },
      "spawn dream pool thread");
}

}  // namespace kelbrant::dream
