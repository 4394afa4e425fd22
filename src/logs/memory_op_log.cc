#include "logs/memory_op_log.h"

#include <utility>
#include <vector>

#include "wire/codec.h"
#include "wire/pb/admin_inspect.h"

namespace kelbrant::logs {

MemoryOpLog::MemoryOpLog(std::shared_ptr<storage::MemOpStore> store)
    : store_(std::move(store)),
      writer_(store_,
              {.thread = "kelbrant-memop-log-writer",
               .on_failure = "spawn memop-log writer thread",
               .capacity = 8192,
               .bounds = [] { return LogBounds{.max_records = 200'000, .max_age_secs = 86'400}; }},
              [log = store_](std::vector<storage::MemOpEntry> entries) {
                return log->append_at(entries);
              }) {}

void MemoryOpLog::record(enrich::MemoryOpTransition transition) {
  const pb::MemoryOpEvent event{.op_id = transition.op_id.to_bytes(),
                                .kind = transition.kind,
                                .group_id = std::move(transition.group_id),
                                .shard_id = transition.shard_id,
                                .from_state = transition.from_state,
                                .to_state = transition.to_state,
                                .from_label = enrich::state_label(transition.from_state),
                                .to_label = enrich::state_label(transition.to_state),
                                .at_us = transition.at_us,
                                .dur_us = transition.dur_us,
                                .ok = transition.ok,
                                .blocked_on = std::move(transition.blocked_on),
                                .detail = std::move(transition.detail)};
  storage::MemOpEntry entry{.seq = store_->take_seq(),
                            .element = transition.op_id,
                            .ts_us = transition.at_us,
                            .record = wire::encode(event)};
  const size_t bytes = sizeof(entry) + entry.record.size();
  writer_.offer(std::move(entry), bytes);
}

}  // namespace kelbrant::logs
