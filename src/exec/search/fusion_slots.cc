#include "exec/search/fusion_slots.h"

#include <atomic>
#include <bit>
#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <utility>

#include "base/log.h"
#include "base/threads/mutex.h"

namespace kelbrant::exec::search {
namespace {

constexpr std::array<std::pair<std::string_view, size_t>, 7> kSlotsByPrefix = {{
    {"bm25", 0},
    {"cosine", 1},
    {"bfs", 2},
    {"subject", 2},
    {"flowprune", 2},
    {"pas", 3},
    {"ppr", 6},
}};
constexpr size_t kClueSlot = 7;

// Whether the process has not warned about this label yet. It remembers only so many.
bool is_first_warning(std::string_view label) {
  constexpr size_t kMostLabels = 64;
  static Mutex mutex;
  static std::set<std::string, std::less<>> known;
  const MutexLock lock(mutex);
  return known.size() < kMostLabels && known.emplace(label).second;
}

}  // namespace

std::optional<size_t> leg_component_index(std::string_view label) {
  if (label.contains(":clue")) return kClueSlot;
  for (const auto& [prefix, slot] : kSlotsByPrefix) {
    if (label.starts_with(prefix)) return slot;
  }
  return std::nullopt;
}

void warn_unfused_leg_labels(std::span<const Leg> legs) {
  static std::atomic<uint64_t> occurrences = 0;
  for (const Leg& leg : legs) {
    if (leg_component_index(leg.label)) continue;
    const uint64_t occurrence = occurrences.fetch_add(1, std::memory_order_relaxed) + 1;
    if (!is_first_warning(leg.label) && !std::has_single_bit(occurrence) &&
        occurrence % 1024 != 0) {
      continue;
    }
    log_line(
        "search LEARNED fusion (occurrence {}): leg `{}` is fusing at ZERO — no arm of "
        "`leg_component_index` matches its label; add one (and a row in `PRODUCIBLE_LEG_LABELS`) "
        "or record why it is exempt. Its candidates still enter the result pool, but their scores "
        "contribute nothing to the weighted sum, so this leg cannot affect the ranking and its "
        "evidence cannot be learned. This message changes no behaviour.",
        occurrence, leg.label);
  }
}

}  // namespace kelbrant::exec::search
