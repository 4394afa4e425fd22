#include "rivize/levels/compaction.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>
#include <optional>

#include "rivize/levels/age.h"
#include "rivize/levels/merge.h"

namespace kelbrant::rivize {
namespace {

// The level that is furthest over its limit.
std::optional<size_t> overfull_level(const ColumnFamilyConfig& config, const Levels& levels) {
  std::optional<size_t> fullest;
  double most = 0;
  const auto weigh = [&](size_t level, double size, double limit) {
    if (size / limit <= most) return;
    fullest = level;
    most = size / limit;
  };
  const uint32_t trigger = std::max<uint32_t>(config.l0_compaction_trigger, 1);
  if (levels.level(0).size() >= trigger) weigh(0, levels.level(0).size(), trigger);

  // A level 0 that has grown under load brings more at once than the levels are made for. Moving
  // all of that down step by step would cost more than it spares the next merge of level 0. So
  // while it lasts, the levels are weighed as if level 1 was to be as large as level 0.
  const uint64_t fanout = std::max<uint64_t>(config.level_fanout, 2);
  uint64_t limit = std::max<uint64_t>(config.write_buffer_size, 1);
  double tolerated = total_bytes(levels.level(0));
  for (size_t level = 1; level < levels.depth(); ++level) {
    const uint64_t bytes = total_bytes(levels.level(level));
    if (bytes > limit) weigh(level, bytes, std::max<double>(limit, tolerated));
    if (__builtin_mul_overflow(limit, fanout, &limit)) break;
    tolerated *= fanout;
  }
  return fullest;
}

// The tables of `level` within the key range of `tables`, which must not be empty.
Run overlapping(Run level, std::span<const TableRef> tables, Comparator comparator) {
  const auto less = [&](ByteView a, ByteView b) { return comparator.less(a, b); };
  ByteView smallest = tables.front()->meta().smallest;
  ByteView largest = tables.front()->meta().largest;
  // In older databases neighbours can share a key, whose versions must be merged together. So the
  // span grows by the tables it touches, until it touches no more.
  for (Run touched;;) {
    for (const TableRef& table : tables) {
      smallest = std::min<ByteView>(smallest, table->meta().smallest, less);
      largest = std::max<ByteView>(largest, table->meta().largest, less);
    }
    tables = narrow(level, comparator, Bound::included(smallest), Bound::included(largest));
    if (tables.size() <= touched.size()) return touched;
    touched = tables;
  }
}

uint64_t total_of(Run tables, uint64_t SstMeta::* count) {
  return std::transform_reduce(tables.begin(), tables.end(), uint64_t{0}, std::plus(),
                               [&](const TableRef& table) { return table->meta().*count; });
}

// The write amplification: how many bytes of the lower level are rewritten for each byte that moves
// down or is dropped. A tombstone is taken to drop one entry of average size.
double cost_of_merging(Run upper, Run lower) {
  const double rewritten = total_bytes(lower);
  const double entries = std::max<uint64_t>(total_of(lower, &SstMeta::entries), 1);
  const double hidden = std::min(total_of(upper, &SstMeta::tombstones) / entries, 1.0) * rewritten;
  return (rewritten - hidden) / (std::max<uint64_t>(total_bytes(upper), 1) + hidden);
}

// A few neighbours of a level below 0, those that cost the least. Where older databases have
// versions of one key in two neighbours, both are taken or none: else an older version would be
// left above the tombstone that hides it.
Run cheapest_to_merge(const Levels& levels, size_t level, const ColumnFamilyConfig& config) {
  constexpr size_t kFew = 4;
  const Run tables = levels.level(level);
  Run cheapest = tables;
  double least = std::numeric_limits<double>::infinity();
  for (size_t first = 0, end = 0; end < tables.size(); ++first) {
    // Takes more of small tables, or merging thousands of them would write as many MANIFESTs.
    uint64_t bytes = 0;
    for (end = first; end < tables.size(); ++end) {
      if (end - first >= kFew && bytes / (kFew - 1) >= config.write_buffer_size) break;
      bytes += tables[end]->meta().bytes();
    }
    const Run few = tables.subspan(first, end - first);
    const Run below = narrow(levels.level(level + 1), levels.comparator(),
                             Bound::included(few.front()->meta().smallest),
                             Bound::included(few.back()->meta().largest));
    const double cost = cost_of_merging(few, below);
    if (cost >= least) continue;
    cheapest = few;
    least = cost;
  }
  return overlapping(tables, cheapest, levels.comparator());
}

// Whether much of the table was kept for readers that are gone.
bool is_outdated(const Table& table, const Readers& readers) {
  constexpr uint64_t kPart = 8;  // an eighth is much
  uint64_t unneeded = 0;
  for (const auto& [reader, bytes] : table.kept_for()) {
    if (!readers.is_held(reader)) unneeded += bytes;
  }
  return unneeded > table.meta().bytes() / kPart;
}

// An outdated table with those that must be merged with it; nothing if there is none.
Run outdated_tables(const Levels& levels, const Readers& readers) {
  for (size_t level = 0; level < levels.depth(); ++level) {
    const Run tables = levels.level(level);
    const auto outdated = std::ranges::find_if(
        tables, [&](const TableRef& table) { return is_outdated(*table, readers); });
    if (outdated == tables.end()) continue;
    return level == 0 ? tables : overlapping(tables, {&*outdated, 1}, levels.comparator());
  }
  return {};
}

// Merges all of level 0, or a few tables of a deeper level, into the next one, or a few tables in
// their own. False if the host stopped it.
Result<bool> merge_into(size_t target, Run upper, const Levels& levels, const TableSpace& space,
                        LevelHost& host, size_t threads) {
  const size_t level = upper.front()->meta().level;
  MergePlan plan{.target_level = static_cast<uint32_t>(target),
                 .bottom = target + 1 >= levels.depth(),
                 .readers = host.readers(),
                 .now_ns = space.store->clock().now_ns()};
  if (level == 0) {
    for (const TableRef& table : upper) plan.inputs.emplace_back(&table, 1);
  } else {
    plan.inputs.push_back(upper);
  }
  if (target != level) {
    plan.inputs.push_back(overlapping(levels.level(target), upper, space.comparator));
  }

  auto outputs = TRY(merge(space, plan, host, threads));
  if (!outputs) return false;
  LevelEdit edit{.added = std::move(*outputs)};
  for (const Run run : plan.inputs) edit.removed.insert(edit.removed.end(), run.begin(), run.end());
  TRY(host.replace(edit));
  return true;
}

bool has_outlived(const Table& table, std::chrono::microseconds ttl, int64_t now_ns) {
  if (ttl.count() <= 0) return false;
  const IoResult<FileInfo> file = table.files().file_system.stat(table.files().klog);
  return file && is_older_than(file->modified_ns, ttl, now_ns);
}

Result<bool> drop_oldest(const TableSpace& space, LevelHost& host) {
  const ColumnFamilyConfig& config = space.config;
  const std::shared_ptr<const Levels> levels = host.levels();
  // By sequence, not by id: parallel flushes may have taken their ids in any order.
  std::vector<TableRef> tables(levels->level(0).begin(), levels->level(0).end());
  std::ranges::sort(tables, {}, [](const TableRef& table) {
    return std::pair(table->meta().max_seq, table->meta().id);
  });

  const int64_t now_ns = space.store->clock().now_ns();
  uint64_t bytes = total_bytes(tables);
  LevelEdit edit;
  for (const TableRef& table : tables) {
    const bool too_many = config.fifo_max_bytes != 0 && bytes > config.fifo_max_bytes;
    // Stops at the first that stays: without newer tables, values they deleted would come back.
    if (!too_many && !has_outlived(*table, config.fifo_ttl, now_ns)) break;
    edit.removed.push_back(table);
    bytes -= table->meta().bytes();
  }
  if (edit.removed.empty()) return false;
  TRY(host.replace(edit));
  return true;
}

}  // namespace

bool compaction_due(const ColumnFamilyConfig& config, const Levels& levels,
                    const Readers& readers) {
  return config.compaction_style == CompactionStyle::kFifo || overfull_level(config, levels) ||
         !outdated_tables(levels, readers).empty();
}

Result<bool> compact(const TableSpace& space, LevelHost& host, size_t threads) {
  if (space.config.compaction_style == CompactionStyle::kFifo) return drop_oldest(space, host);
  const std::shared_ptr<const Levels> levels = host.levels();
  if (host.stopping()) return false;
  if (const std::optional<size_t> level = overfull_level(space.config, *levels)) {
    const Run upper =
        *level == 0 ? levels->level(0) : cheapest_to_merge(*levels, *level, space.config);
    return merge_into(*level + 1, upper, *levels, space, host, threads);
  }
  const Run outdated = outdated_tables(*levels, host.readers());
  if (outdated.empty()) return false;
  const size_t level = outdated.front()->meta().level;
  return merge_into(std::max<size_t>(level, 1), outdated, *levels, space, host, threads);
}

}  // namespace kelbrant::rivize
