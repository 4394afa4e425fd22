#include "inference/local/processor.h"

#include <algorithm>
#include <thread>

#include "base/threads/computing_turn.h"
#include "base/threads/relax.h"

// Of libgomp, whose header other compilers do not find.
extern "C" void omp_set_num_threads(int threads);

namespace kelbrant::inference {
namespace {

std::atomic<size_t> global_threads = 0;

constexpr uint64_t kOneJob = uint64_t{1} << 32;

uint64_t tasks_in(uint64_t untaken) { return untaken % kOneJob; }

// Spins before sleeping: the next job of a pass comes within microseconds.
template <typename Condition>
void spin_until(Condition condition) {
  for (int i = 0; i < 2000 && !condition(); ++i) relax_cpu();
}

}  // namespace

Processor& Processor::global() {
  // Outlives every thread.
  static Processor* const processor =
      new Processor(global_threads > 0 ? global_threads.load()
                                       : std::max(std::thread::hardware_concurrency(), 1U));
  return *processor;
}

void Processor::set_global_threads(size_t threads) { global_threads = threads; }

Processor::Processor(size_t threads) {
  for (size_t i = 1; i < threads; ++i) {
    helpers_.emplace_back("kelbrant-local-model", [this] { help(); });
  }
}

Processor::~Processor() {
  is_ending_ = true;
  untaken_ += kOneJob;
  untaken_.notify_all();
}

bool Processor::take_task() {
  uint64_t untaken = untaken_.load(std::memory_order_acquire);
  while (tasks_in(untaken) > 0) {
    if (!untaken_.compare_exchange_weak(untaken, untaken - 1, std::memory_order_acq_rel)) continue;
    (*task_)(tasks_in(untaken) - 1);
    if (undone_.fetch_sub(1, std::memory_order_acq_rel) == 1) undone_.notify_all();
    return true;
  }
  return false;
}

void Processor::help() {
  omp_set_num_threads(1);  // the library has no threads of its own beside these
  while (!is_ending_) {
    const uint64_t untaken = untaken_.load(std::memory_order_acquire);
    if (take_task()) continue;
    spin_until([&] { return untaken_.load(std::memory_order_relaxed) != untaken; });
    untaken_.wait(untaken, std::memory_order_acquire);
  }
}

Processor::Turn::Turn(Processor& processor, bool urgent)
    : processor_(processor),
      slot_(processor.passes_.wait(urgent ? ComputingTurn::caller() : "background")) {
  omp_set_num_threads(1);
}

void Processor::Turn::run(size_t count, FunctionRef<void(size_t index)> task) const {
  if (count == 0) return;
  Processor& all = processor_;
  all.task_ = &task;
  all.undone_.store(count, std::memory_order_relaxed);
  const uint64_t job = all.untaken_.load(std::memory_order_relaxed) / kOneJob + 1;
  all.untaken_.store(job * kOneJob + count, std::memory_order_release);
  if (count > 1) all.untaken_.notify_all();
  while (all.take_task()) {
  }
  spin_until([&] { return all.undone_.load(std::memory_order_acquire) == 0; });
  while (const size_t undone = all.undone_.load(std::memory_order_acquire)) {
    all.undone_.wait(undone, std::memory_order_acquire);
  }
}

}  // namespace kelbrant::inference
