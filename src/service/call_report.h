// The debug event of one call. Whether anybody listens is asked once, when the call begins:
//
//   CallReport report(*debug_log, DebugStage::kAddEpisode);
//   if (report) report->input_summary = ...;
//   auto reply = add(call, std::move(request));
//   if (report) report->title = ...;
//   report.send(reply);

#pragma once

#include <chrono>
#include <optional>
#include <string_view>
#include <utility>

#include "base/debug_sink.h"
#include "edge/status.h"
#include "storage/uuid.h"

namespace kelbrant::service {

class CallReport {
 public:
  CallReport(DebugSink& sink, DebugStage stage) : sink_(sink) {
    if (sink.enabled()) {
      record_ = DebugRecord{.trace_id = storage::random_uuid().bytes,
                            .category = DebugCategory::kApi,
                            .stage = stage};
    }
  }

  explicit operator bool() const { return record_.has_value(); }
  DebugRecord& operator*() { return *record_; }
  DebugRecord* operator->() { return &*record_; }

  // For a call that has not ended, as it begins anew.
  void drop() { record_.reset(); }

  // Adds how the call ended.
  template <typename T>
  void send(const edge::Result<T>& reply) {
    if (!record_) return;
    if (!reply) {
      record_->status = DebugStatus::kError;
      record_->error = reply.error().message();
    }
    record_->duration_us = us_since(begin_);
    sink_.emit(*std::exchange(record_, std::nullopt));
  }

 private:
  DebugSink& sink_;
  const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
  std::optional<DebugRecord> record_;
};

}  // namespace kelbrant::service
