// The node's debug log: the sink to which its calls and its pipeline report events. They go to live
// followers and to the node's store.
//
// Reporting never waits for the disk. While capture is off, only errors are kept.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/debug_sink.h"
#include "base/threads/mutex.h"
#include "logs/live_events.h"
#include "logs/log_writer.h"
#include "storage/logs/log_store.h"
#include "wire/pb/debug_log.h"

namespace kelbrant::logs {

class DebugLog final : public DebugSink {
 public:
  // Without a store it drops everything.
  DebugLog(uint64_t node_id, std::shared_ptr<storage::LogStore> store);

  void emit(DebugRecord record) override;
  bool enabled() const override { return store_ && enabled_.load(std::memory_order_relaxed); }

  // Applies settings that can change while the node runs. The bounds hold from the next trim on.
  void configure(bool enabled, const LogBounds& bounds);

  uint64_t node_id() const { return node_id_; }
  storage::LogStore* store() const { return store_.get(); }  // null if it could not be opened
  LiveEvents& live() { return live_; }

 private:
  struct Queued {
    pb::DebugEvent event;
    std::optional<pb::GetLogEventResponse> payload;
  };

  const uint64_t node_id_;
  const std::shared_ptr<storage::LogStore> store_;
  LiveEvents live_;
  std::atomic<bool> enabled_ = false;
  std::atomic<uint64_t> max_events_ = 100'000;
  std::atomic<uint64_t> max_age_secs_ = 86'400;

  // Held while an event gets its number and its time, so that both grow together.
  Mutex numbering_;

  std::optional<LogWriter<Queued>> writer_;  // stops first
};

// The text, cut to `limit` bytes and then marked if it is longer.
std::string cap(std::string text, size_t limit);

}  // namespace kelbrant::logs
