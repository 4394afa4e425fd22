// The memory operations of this node, for operators who look for what is stuck: each operation
// under way, and whether the pipeline of each shard can work. None of it is stored; the transitions
// go on to a sink, which keeps their history.
//
// Any thread may use the registry. No call waits for the sink under a lock.

#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/threads/mutex.h"
#include "graph/types.h"
#include "wire/pb/admin_inspect.h"

namespace kelbrant::enrich {

using BlockedOn = pb::MemoryOpBlockedOn;

BlockedOn blocked_on_llm(std::string role);
BlockedOn blocked_on_proposal(uint32_t group);
BlockedOn blocked_on_group_lock(std::string reason);
BlockedOn blocked_on_build(std::string reason);
BlockedOn blocked_on_queue(std::string_view reason);

// Such as "ENRICH_STATE_PENDING", or the digits of a number that has no name.
std::string state_label(int32_t state);

// States are numbers of `EnrichState`, as long as enrichment is all that is traced. The caller of
// `begin` fills in the fields above the blank line.
struct MemoryOp {
  graph::Uuid16 op_id;  // of an enrichment: the episode
  pb::MemoryOpKind kind{};
  std::string group_id;
  uint32_t shard_id = 0;
  Bytes session_uuid;
  graph::Uuid16 element_uuid;
  int32_t state = 0;
  uint32_t attempt = 0;
  BlockedOn blocked_on{.kind = pb::MemoryOpBlockedKind::kNone};

  int32_t prev_state = 0;
  int64_t created_us = 0;
  int64_t updated_us = 0;
  std::string error;  // of the last transition, if it failed
};

struct MemoryOpTransition {
  graph::Uuid16 op_id;
  pb::MemoryOpKind kind{};
  std::string group_id;
  uint32_t shard_id = 0;
  int32_t from_state = 0;
  int32_t to_state = 0;
  int64_t at_us = 0;
  int64_t dur_us = 0;
  bool ok = false;
  BlockedOn blocked_on;  // before the transition
  std::string detail;
};

// What the turns wait for that are first in their sessions and that nobody works on.
using QueueReasons = std::unordered_map<graph::Uuid16, std::string_view>;

class MemoryOpSink {
 public:
  virtual ~MemoryOpSink() = default;
  virtual void record(MemoryOpTransition transition) = 0;
};

// What was told last of each shard.
template <typename T>
class ByShard {
 public:
  void set(uint32_t shard, T value) EXCLUDES(mutex_) {
    const WriteLock lock(mutex_);
    std::swap(values_[shard], value);  // the old one is destroyed without the lock
  }

  std::optional<T> get(uint32_t shard) const EXCLUDES(mutex_) {
    const ReadLock lock(mutex_);
    const auto found = values_.find(shard);
    return found == values_.end() ? std::nullopt : std::optional(found->second);
  }

  std::vector<T> all() const EXCLUDES(mutex_) {
    const ReadLock lock(mutex_);
    std::vector<T> all;
    for (const auto& [shard, value] : values_) all.push_back(value);
    return all;
  }

 private:
  mutable SharedMutex mutex_;
  std::map<uint32_t, T> values_ GUARDED_BY(mutex_);
};

class MemoryOpRegistry {
 public:
  explicit MemoryOpRegistry(std::shared_ptr<MemoryOpSink> sink = nullptr)
      : sink_(std::move(sink)) {}

  // An operation that is known already keeps its `created_us`.
  void begin(MemoryOp op, int64_t now_us) EXCLUDES(ops_mutex_);

  // `block`, `record` and `forget` do nothing if the operation is not known.

  void block(const graph::Uuid16& op_id, BlockedOn on) EXCLUDES(ops_mutex_);

  struct Step {
    int32_t to_state = 0;
    uint32_t attempt = 0;
    bool ok = false;
    bool terminal = false;  // the operation is over
    std::string detail;
  };
  void record(const graph::Uuid16& op_id, Step step, int64_t now_us) EXCLUDES(ops_mutex_);

  // For an operation whose episode is gone, or that another node has taken over.
  void forget(const graph::Uuid16& op_id) EXCLUDES(ops_mutex_);

  // The oldest first: the first `most` of those that `counts` takes.
  std::vector<MemoryOp> snapshot(const std::function<bool(const MemoryOp&)>& counts = {},
                                 size_t most = SIZE_MAX) const EXCLUDES(ops_mutex_);
  bool knows(const graph::Uuid16& op_id) const EXCLUDES(ops_mutex_);
  std::map<int32_t, uint64_t> counts_by_state() const EXCLUDES(ops_mutex_);
  // The oldest operation of each state, with its `created_us`.
  std::map<int32_t, std::pair<graph::Uuid16, int64_t>> oldest_by_state() const EXCLUDES(ops_mutex_);

  ByShard<pb::PipelineStatusInfo> pipelines;
  ByShard<pb::ConfigPropagationInfo> propagations;
  ByShard<std::shared_ptr<const QueueReasons>> queues;  // as the last look has found them

 private:
  const std::shared_ptr<MemoryOpSink> sink_;

  mutable SharedMutex ops_mutex_;
  std::unordered_map<graph::Uuid16, MemoryOp> ops_ GUARDED_BY(ops_mutex_);
};

}  // namespace kelbrant::enrich
