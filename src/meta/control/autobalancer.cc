#include "meta/control/autobalancer.h"

#include <algorithm>
#include <compare>
#include <limits>
#include <utility>

#include "base/log.h"

namespace kelbrant::meta {
namespace {

bool is_heavier(double a, double b) { return std::strong_order(a, b) > 0; }

}  // namespace

Result<ClusterLoadView> read_cluster_load_view(const Store& store) {
  Txn txn = store.begin();
  TRY(require_all_rows(txn, store));
  const auto splits = TRY(read_splits(txn, store));
  auto loads = TRY(read_shard_loads(txn, store));
  auto owner_slots = TRY(read_slot_map(txn, store, pb::SlotNamespace::kOwner));
  auto shards = TRY(read_shards(txn, store));
  return ClusterLoadView{
      .loads = std::move(loads),
      .owner_slots = std::move(owner_slots).value_or(SlotMap()),
      .shards = std::move(shards),
      .is_splitting = std::ranges::any_of(splits, [](const pb::SplitRecord& split) {
        return split.state != pb::SplitState::kDone;
      })};
}

std::optional<pb::MetaCommand> Balancer::decide(const ClusterLoadView& view) {
  if (cooldown_ > 0) {
    --cooldown_;
    return std::nullopt;
  }
  Loads loads;
  for (const pb::ShardLoad& load : view.loads) {
    loads[load.shard_id] = load.read_qps + load.write_qps;
  }
  count_hot_passes(loads);
  if (view.is_splitting) return std::nullopt;
  auto decision = split(view, loads);
  if (!decision) decision = move_slots(view, loads);
  if (decision) cooldown_ = config_.cooldown_passes;
  return decision;
}

void Balancer::count_hot_passes(const Loads& loads) {
  std::erase_if(hot_passes_, [&](const auto& shard) { return !loads.contains(shard.first); });
  for (const auto& [shard, load] : loads) {
    uint32_t& passes = hot_passes_[shard];
    passes = load > config_.hot_load ? std::max(passes, passes + 1) : 0;
  }
}

std::optional<pb::MetaCommand> Balancer::split(const ClusterLoadView& view, const Loads& loads) {
  std::vector<std::pair<uint32_t, double>> hottest_first(loads.begin(), loads.end());
  std::ranges::stable_sort(hottest_first, is_heavier, &std::pair<uint32_t, double>::second);
  for (const auto& [shard, load] : hottest_first) {
    if (hot_passes_[shard] < config_.hot_passes) continue;
    std::vector<uint32_t> moving = moving_slots(view.owner_slots, shard);
    if (moving.empty()) continue;
    hot_passes_[shard] = 0;
    pb::SplitShard command{.shard_a = shard, .shard_b = 1, .moving_slots = std::move(moving)};
    for (const pb::ShardInfo& info : view.shards) {
      command.shard_b = std::max(command.shard_b, info.shard_id + 1);
      if (info.shard_id == shard) command.members = info.members;
    }
    return pb::MetaCommand::split_shard(std::move(command));
  }
  return std::nullopt;
}

std::optional<pb::MetaCommand> Balancer::move_slots(const ClusterLoadView& view,
                                                    const Loads& loads) {
  if (loads.size() < 2) return std::nullopt;
  // Of equally loaded shards, the last is the hottest and the first the coldest.
  const auto is_lighter = [](const auto& a, const auto& b) {
    return is_heavier(b.second, a.second);
  };
  const auto [coldest, hottest] = std::ranges::minmax_element(loads, is_lighter);
  const double hot = hottest->second;
  const double cold = coldest->second;
  const bool is_idle = cold < std::numeric_limits<double>::epsilon();
  const bool is_uneven = hot >= config_.min_hot_load && hot <= config_.hot_load &&
                         (is_idle || hot / cold >= config_.min_load_ratio);
  if (coldest == hottest || !is_uneven) return std::nullopt;

  pb::AssignSlots command{.namespace_ = pb::SlotNamespace::kOwner};
  for (const uint32_t slot : moving_slots(view.owner_slots, hottest->first)) {
    command.assignments.push_back({.slot = slot, .shard = coldest->first});
  }
  if (command.assignments.empty()) return std::nullopt;
  return pb::MetaCommand::assign_slots(std::move(command));
}

// The last half of the shard's slots, or fewer.
std::vector<uint32_t> Balancer::moving_slots(const SlotMap& owners, uint32_t shard) const {
  std::vector<uint32_t> slots;
  for (uint32_t slot = 0; slot < kSlotCount; ++slot) {
    if (owners.shards[slot] == shard) slots.push_back(slot);
  }
  const size_t count = std::min(config_.max_moved_slots, slots.size() / 2);
  slots.erase(slots.begin(), slots.end() - static_cast<ptrdiff_t>(count));
  return slots;
}

Result<std::vector<pb::MetaCommand>> Balancer::decide(const Store& store) {
  const ClusterLoadView view = TRY(read_cluster_load_view(store));
  const std::optional<pb::MetaCommand> decision = decide(view);
  if (!decision) return {};
  const pb::AssignSlots* const move = decision->cmd.assign_slots();
  if (!move) return std::vector{*decision};
  const auto& [slot, to] = move->assignments.front();
  const uint32_t from = view.owner_slots.shards[slot];
  if (unmoved_.emplace(from, to).second) {
    log_line(
        "kelbrant autobalancer: not moving {} slot(s) from shard {} to shard {}: their data would "
        "stay behind",
        move->assignments.size(), from, to);
  }
  return {};
}

}  // namespace kelbrant::meta
