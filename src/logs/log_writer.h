// Writes the items of a node's log to their store, on a thread of its own. Callers never wait for
// the disk: if the queue is full, the item is dropped and counted.

#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "storage/logs/node_log.h"

namespace kelbrant::logs {

// The retention of a store: how many records it keeps, and for how long. 0 is no limit.
struct LogBounds {
  uint64_t max_records = 0;
  uint64_t max_age_secs = 0;
};

template <typename Item>
class LogWriter {
 public:
  struct Options {
    std::string thread;
    std::string_view on_failure;  // message if the thread cannot start
    size_t capacity = 0;          // in items
    std::function<LogBounds()> bounds;
  };

  // Stores a run of items in one commit.
  using Store = std::function<rivize::Result<>(std::vector<Item> items)>;

  LogWriter(std::shared_ptr<storage::NodeLog> log, Options options, Store store)
      : log_(std::move(log)), options_(std::move(options)), store_(std::move(store)) {
    thread_ = Thread(options_.thread, [this] { run(); }, options_.on_failure);
  }

  // Stores what is still queued.
  ~LogWriter() {
    {
      const MutexLock lock(mutex_);
      stopping_ = true;
    }
    wake_.notify_one();
    thread_.join();
  }

  // `bytes` is the approximate size of the item.
  void offer(Item item, size_t bytes) EXCLUDES(mutex_) {
    {
      const MutexLock lock(mutex_);
      if (queue_.size() < options_.capacity && queued_bytes_ + bytes <= kMaxBytes) {
        queued_bytes_ += bytes;
        queue_.push_back(std::move(item));
        if (queue_.size() > 1) return;  // the writer has been notified
      } else {
        log_->dropped_add(1);
        return;
      }
    }
    wake_.notify_one();
  }

 private:
  static constexpr size_t kMaxBytes = 32 << 20;
  static constexpr size_t kAppendsBetweenTrims = 256;
  static constexpr std::chrono::minutes kTrimInterval{1};
  using Time = std::chrono::steady_clock::time_point;

  // Waits for items until `end`. Nothing once the writer is to stop.
  std::optional<std::vector<Item>> take(Time end) EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    while (queue_.empty() && !stopping_ && wake_.wait_until(mutex_, end)) {
    }
    if (queue_.empty() && stopping_) return std::nullopt;
    queued_bytes_ = 0;
    return std::exchange(queue_, {});
  }

  void run() {
    size_t appended = 0;
    bool is_failing = false;
    Time next_trim = std::chrono::steady_clock::now() + kTrimInterval;
    while (auto items = take(next_trim)) {
      if (const size_t count = items->size(); count > 0) {
        const auto stored = store_(*std::move(items));
        if (!stored) {
          if (!is_failing) {
            log_line("{}: records are being lost: {}", options_.thread, stored.error().message());
          }
          log_->dropped_add(count);
        }
        is_failing = !stored;
        appended += count;
      }
      if (appended < kAppendsBetweenTrims && std::chrono::steady_clock::now() < next_trim) continue;
      appended = 0;
      next_trim = std::chrono::steady_clock::now() + kTrimInterval;
      const LogBounds bounds = options_.bounds();
      constexpr uint64_t kForever = INT64_MAX / 1'000'000;
      const auto max_age_us =
          static_cast<int64_t>(std::min(bounds.max_age_secs, kForever) * 1'000'000);
      (void)log_->trim(bounds.max_records, max_age_us, Clock::system().now_us());
    }
  }

  const std::shared_ptr<storage::NodeLog> log_;
  const Options options_;
  const Store store_;

  Mutex mutex_;
  CondVar wake_;
  std::vector<Item> queue_ GUARDED_BY(mutex_);
  size_t queued_bytes_ GUARDED_BY(mutex_) = 0;
  bool stopping_ GUARDED_BY(mutex_) = false;
  Thread thread_;
};

}  // namespace kelbrant::logs
