#include "logs/debug_log.h"

#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/text/excerpt.h"
#include "storage/uuid.h"

namespace kelbrant::logs {
namespace {

constexpr size_t kQueuedEvents = 4096;
constexpr size_t kSummaryBytes = 2048;
constexpr size_t kPayloadBytes = 256 << 10;

// In the published enumerations, 0 means unset.
template <typename Published>
Published published(auto value) {
  return Published(std::to_underlying(value) + 1);
}

}  // namespace

std::string cap(std::string text, size_t limit) {
  if (text.size() <= limit) return text;
  text.resize(first_bytes(text, limit).size());
  return text + "… [truncated]";
}

DebugLog::DebugLog(uint64_t node_id, std::shared_ptr<storage::LogStore> store)
    : node_id_(node_id), store_(std::move(store)) {
  if (!store_) return;
  const auto append = [this](std::vector<Queued> items) {
    std::vector<storage::LogEntry> entries;
    entries.reserve(items.size());
    for (const auto& [event, payload] : items) {
      entries.push_back({.seq = event.seq,
                         .ts_us = event.ts_us,
                         .id = storage::Uuid16::load(event.event_id.data()),
                         .event = wire::encode(event)});
      if (payload) entries.back().payload = wire::encode(*payload);
    }
    return store_->append_at(entries);
  };
  writer_.emplace(store_,
                  LogWriter<Queued>::Options{
                      .thread = "kelbrant-debug-log-writer",
                      .on_failure = "spawn debug-log writer thread",
                      .capacity = kQueuedEvents,
                      .bounds = [this] { return LogBounds{max_events_, max_age_secs_}; }},
                  append);
}

void DebugLog::configure(bool enabled, const LogBounds& bounds) {
  max_events_ = bounds.max_records;
  max_age_secs_ = bounds.max_age_secs;
  enabled_ = enabled;
}

void DebugLog::emit(DebugRecord record) {
  if (!store_ || (record.status != DebugStatus::kError && !enabled())) return;
  const bool has_payload =
      !record.input_full.empty() || !record.output_full.empty() || !record.artifact_full.empty();
  Queued queued{
      .event = {.event_id = storage::random_uuid().to_bytes(),
                .node_id = node_id_,
                .trace_id = Bytes(as_view(record.trace_id)),
                .category = published<pb::DebugCategory>(record.category),
                .stage = published<pb::DebugStage>(record.stage),
                .group_id = std::move(record.group_id),
                .session_id = std::move(record.session_id),
                .title = cap(std::move(record.title), kSummaryBytes),
                .input_summary = cap(std::move(record.input_summary), kSummaryBytes),
                .output_summary = cap(std::move(record.output_summary), kSummaryBytes),
                .artifact_summary = cap(std::move(record.artifact_summary), kSummaryBytes),
                .status = published<pb::DebugStatus>(record.status),
                .error = cap(std::move(record.error), kSummaryBytes),
                .duration_us = record.duration_us,
                .has_full_payload = has_payload}};
  size_t bytes = sizeof(queued);
  for (const std::string* text :
       {&queued.event.title, &queued.event.input_summary, &queued.event.output_summary,
        &queued.event.artifact_summary, &queued.event.error}) {
    bytes += text->size();
  }
  if (has_payload) {
    auto& payload = queued.payload.emplace();
    payload.input_full = cap(std::move(record.input_full), kPayloadBytes);
    payload.output_full = cap(std::move(record.output_full), kPayloadBytes);
    payload.artifact_full = cap(std::move(record.artifact_full), kPayloadBytes);
    bytes += payload.input_full.size() + payload.output_full.size() + payload.artifact_full.size();
  }
  {
    const MutexLock lock(numbering_);
    queued.event.seq = store_->take_seq();
    queued.event.ts_us = Clock::system().now_us();
  }
  live_.publish(queued.event);
  writer_->offer(std::move(queued), bytes);
}

}  // namespace kelbrant::logs
