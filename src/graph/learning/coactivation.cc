#include "graph/learning/coactivation.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/retry.h"
#include "graph/rows.h"
#include "settings/catalog.h"

namespace kelbrant::graph {
namespace {

// Weights are stored, so the width of each constant and the place of each rounding matter.
constexpr float kInitialWeight = 0.1f;
constexpr float kPotentiatedFloor = 0.5f;
constexpr double kGrowthBase = 1.01;
constexpr double kCeiling = 1.0;
constexpr double kMicrosPerDay = 8.64e10;
constexpr double kHalfLifeDays = 14;
constexpr uint32_t kPotentiationCount = settings::constant("graph.hebbian_ltp_threshold");

pb::CoactCounter reinforced(const pb::CoactCounter& before, const Coactivation& record,
                            int64_t now_us) {
  const double grown = coactivation_weight(before, now_us) * std::pow(kGrowthBase, record.exponent);
  const uint32_t room = std::numeric_limits<uint32_t>::max() - before.count;
  pb::CoactCounter after{.weight = static_cast<float>(std::fmin(grown, kCeiling)),
                         .count = before.count + std::min(record.count, room),
                         .last_update_us = now_us};
  after.potentiated = before.potentiated || after.count >= kPotentiationCount;
  if (after.potentiated) after.weight = std::fmax(after.weight, kPotentiatedFloor);
  return after;
}

}  // namespace

float coactivation_weight(const pb::CoactCounter& counter, int64_t now_us) {
  float weight = counter.weight;
  if (counter.last_update_us == 0) return weight;
  if (now_us > counter.last_update_us) {
    const auto elapsed = static_cast<double>(static_cast<uint64_t>(now_us) -
                                             static_cast<uint64_t>(counter.last_update_us));
    weight = static_cast<float>(weight * std::exp2(-elapsed / kMicrosPerDay / kHalfLifeDays));
  }
  return counter.potentiated ? std::fmax(weight, kPotentiatedFloor) : weight;
}

Result<std::optional<pb::CoactCounter>> get_coact(const ShardView& at, const Uuid16& a,
                                                  const Uuid16& b) {
  return get_record<pb::CoactCounter>(at.txn, at.store[Cf::kPCoact],
                                      keys::pcoact_key(at.shard, a, b));
}

Result<uint64_t> flush_coact(const Store& store, uint32_t shard,
                             std::span<const Coactivation> records, int64_t now_us) {
  return retry_conflicts([&]() -> Result<uint64_t> {
    rivize::Txn txn = store.begin();
    uint64_t written = 0;
    for (const Coactivation& record : records) {
      if (record.count == 0 && record.exponent == 0) continue;
      const pb::CoactCounter before = TRY(get_coact({txn, store, shard}, record.a, record.b))
                                          .value_or(pb::CoactCounter{.weight = kInitialWeight});
      TRY(txn.put(store[Cf::kPCoact], keys::pcoact_key(shard, record.a, record.b),
                  wire::encode(reinforced(before, record, now_us))));
      ++written;
    }
    if (written > 0) TRY(txn.commit());
    return written;
  });
}

Result<uint64_t> retire_coact(const Store& store, uint32_t shard,
                              std::span<const std::pair<Uuid16, Uuid16>> pairs) {
  if (pairs.empty()) return 0;
  return retry_conflicts([&]() -> Result<uint64_t> {
    rivize::Txn txn = store.begin();
    for (const auto& [a, b] : pairs) {
      TRY(txn.remove(store[Cf::kPCoact], keys::pcoact_key(shard, a, b)));
    }
    TRY(txn.commit());
    return pairs.size();
  });
}

}  // namespace kelbrant::graph
