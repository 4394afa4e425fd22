#include "raft/doorbell.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/result.h"
#include "base/threads/short_wait.h"

namespace kelbrant::raft {
namespace {

// How many threads one thread wakes. With fewer, the last sleeper is woken after too many steps;
// with many more, the first waker takes too long.
constexpr size_t kFanOut = 8;

thread_local Doorbell::List* chained_sleepers = nullptr;

}  // namespace

Doorbell::Chain::Chain() {
  INVARIANT(chained_sleepers == nullptr, "a thread gathers one chain at a time");
  chained_sleepers = &sleepers_;
}

Doorbell::Chain::~Chain() {
  chained_sleepers = nullptr;
  wake_all(std::move(sleepers_));
}

void Doorbell::ring(std::shared_ptr<Doorbell> bell) {
  if (chained_sleepers != nullptr && bell->has_sleeper()) {
    chained_sleepers->push_back(std::move(bell));
  } else {
    bell->wake({});
  }
}

void Doorbell::wait() {
  List others;
  {
    const ShortWait wait;
    wait.poll([this] { return rung_.load(); });
    MutexLock lock(mutex_);
    has_sleeper_ = true;
    while (!rung_) changed_.wait(mutex_);
    others.swap(to_pass_on_);
  }
  wake_all(std::move(others));
}

bool Doorbell::wait_for(std::chrono::nanoseconds timeout) {
  const auto deadline = std::chrono::steady_clock::now() + timeout;
  const ShortWait wait;
  wait.poll([this] { return rung_.load(); }, deadline);
  MutexLock lock(mutex_);
  while (!rung_ && changed_.wait_until(mutex_, deadline)) {
  }
  return rung_;
}

// Splits the sleepers into shares, and wakes the first of each, which then wakes the others.
void Doorbell::wake_all(List sleepers) {
  const size_t share = (sleepers.size() + kFanOut - 1) / kFanOut;
  for (size_t i = 0; i < sleepers.size(); i += share) {
    const auto first = std::move_iterator(sleepers.begin() + i);
    sleepers[i]->wake(List(first + 1, first + std::min(share, sleepers.size() - i)));
  }
}

void Doorbell::wake(List to_pass_on) {
  {
    MutexLock lock(mutex_);
    rung_ = true;
    to_pass_on_ = std::move(to_pass_on);
  }
  changed_.notify_one();
}

bool Doorbell::has_sleeper() {
  MutexLock lock(mutex_);
  return has_sleeper_;
}

}  // namespace kelbrant::raft
