#include "enrich/memory_ops.h"

#include <algorithm>
#include <limits>
#include <tuple>

namespace kelbrant::enrich {
namespace {

using graph::Uuid16;
using Kind = pb::MemoryOpBlockedKind;

int64_t since(int64_t earlier_us, int64_t now_us) {
  int64_t difference = 0;
  if (!__builtin_sub_overflow(now_us, earlier_us, &difference)) return difference;
  return now_us < 0 ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max();
}

}  // namespace

BlockedOn blocked_on_llm(std::string role) { return {.kind = Kind::kLlm, .role = std::move(role)}; }
BlockedOn blocked_on_proposal(uint32_t group) {
  return {.kind = Kind::kRaftPropose, .group = group};
}
BlockedOn blocked_on_group_lock(std::string reason) {
  return {.kind = Kind::kGroupLock, .reason = std::move(reason)};
}

BlockedOn blocked_on_build(std::string reason) {
  return {.kind = Kind::kBuild, .reason = std::move(reason)};
}
BlockedOn blocked_on_queue(std::string_view reason) {
  return {.kind = Kind::kQueue, .reason = std::string(reason)};
}

std::string state_label(int32_t state) {
  const auto named = enum_values(pb::EnrichState());
  const auto found = std::ranges::find(named, state, &wire::EnumValue::number);
  return found == named.end() ? std::to_string(state) : std::string(found->full_name);
}

void MemoryOpRegistry::begin(MemoryOp op, int64_t now_us) {
  const WriteLock lock(ops_mutex_);
  const auto [entry, is_new] = ops_.try_emplace(op.op_id);
  MemoryOp& known = entry->second;
  op.prev_state = is_new ? op.state : known.prev_state;
  op.created_us = is_new ? now_us : known.created_us;
  op.updated_us = now_us;
  op.error = std::move(known.error);
  known = std::move(op);
}

void MemoryOpRegistry::block(const Uuid16& op_id, BlockedOn on) {
  const WriteLock lock(ops_mutex_);
  const auto found = ops_.find(op_id);
  if (found != ops_.end()) found->second.blocked_on = std::move(on);
}

void MemoryOpRegistry::record(const Uuid16& op_id, Step step, int64_t now_us) {
  MemoryOpTransition transition;
  {
    const WriteLock lock(ops_mutex_);
    const auto found = ops_.find(op_id);
    if (found == ops_.end()) return;
    MemoryOp& op = found->second;
    transition = {.op_id = op_id,
                  .kind = op.kind,
                  .group_id = op.group_id,
                  .shard_id = op.shard_id,
                  .from_state = op.state,
                  .to_state = step.to_state,
                  .at_us = now_us,
                  .dur_us = since(op.updated_us, now_us),
                  .ok = step.ok,
                  .blocked_on = std::exchange(op.blocked_on, {.kind = Kind::kNone}),
                  .detail = step.detail};
    op.prev_state = std::exchange(op.state, step.to_state);
    op.attempt = step.attempt;
    op.updated_us = now_us;
    op.error = step.ok ? "" : std::move(step.detail);
  }
  if (sink_) sink_->record(std::move(transition));
  if (step.terminal) forget(op_id);
}

void MemoryOpRegistry::forget(const Uuid16& op_id) {
  const WriteLock lock(ops_mutex_);
  ops_.erase(op_id);
}

std::vector<MemoryOp> MemoryOpRegistry::snapshot(const std::function<bool(const MemoryOp&)>& counts,
                                                 size_t most) const {
  const ReadLock lock(ops_mutex_);
  std::vector<const MemoryOp*> found;
  for (const auto& [id, op] : ops_) {
    if (!counts || counts(op)) found.push_back(&op);
  }
  most = std::min(most, found.size());
  std::ranges::partial_sort(found, found.begin() + most, {}, [](const MemoryOp* op) {
    return std::tuple(op->created_us, op->op_id);
  });
  std::vector<MemoryOp> oldest;
  for (size_t i = 0; i < most; ++i) oldest.push_back(*found[i]);
  return oldest;
}

bool MemoryOpRegistry::knows(const Uuid16& op_id) const {
  const ReadLock lock(ops_mutex_);
  return ops_.contains(op_id);
}

std::map<int32_t, uint64_t> MemoryOpRegistry::counts_by_state() const {
  const ReadLock lock(ops_mutex_);
  std::map<int32_t, uint64_t> counts;
  for (const auto& [id, op] : ops_) ++counts[op.state];
  return counts;
}

std::map<int32_t, std::pair<Uuid16, int64_t>> MemoryOpRegistry::oldest_by_state() const {
  const ReadLock lock(ops_mutex_);
  std::map<int32_t, std::pair<Uuid16, int64_t>> oldest;
  for (const auto& [id, op] : ops_) {
    const auto [entry, is_first] = oldest.try_emplace(op.state, id, op.created_us);
    auto& [oldest_id, created_us] = entry->second;
    if (std::tuple(op.created_us, id) < std::tuple(created_us, oldest_id)) {
      entry->second = {id, op.created_us};
    }
  }
  return oldest;
}

}  // namespace kelbrant::enrich
