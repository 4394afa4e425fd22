#include "rivize/levels/compaction.h"

#include <algorithm>
#include <optional>

#include "rivize/levels/age.h"
#include "rivize/levels/merge.h"

namespace kelbrant::rivize {
namespace {

std::optional<size_t> overfull_level(const ColumnFamilyConfig& config, const Levels& levels) {
  if (levels.level(0).size() >= std::max<uint32_t>(config.l0_compaction_trigger, 1)) return 0;
  const uint64_t fanout = std::max<uint64_t>(config.level_fanout, 2);
  uint64_t limit = std::max<uint64_t>(config.write_buffer_size, 1);
  for (size_t level = 1; level < levels.depth(); ++level) {
    if (total_bytes(levels.level(level)) > limit) return level;
    if (__builtin_mul_overflow(limit, fanout, &limit)) break;
  }
  return std::nullopt;
}

// The tables of `level` within the span of keys of `tables`, which are not none.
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

// Merges all of the level into the next one.
Result<> merge_down(const TableSpace& space, LevelHost& host, const Levels& levels, size_t level,
                    size_t threads) {
  const std::span<const TableRef> upper = levels.level(level);
  MergePlan plan{.target_level = static_cast<uint32_t>(level + 1),
                 .bottom = level + 2 >= levels.depth(),
                 .oldest_snapshot = host.oldest_snapshot(),
                 .now_ns = space.store->clock().now_ns()};
  if (level == 0) {
    for (const TableRef& table : upper) plan.inputs.emplace_back(&table, 1);
  } else {
    plan.inputs.push_back(upper);
  }
  plan.inputs.push_back(overlapping(levels.level(level + 1), upper, space.comparator));

  auto outputs = TRY(merge(space, plan, host, threads));
  if (!outputs) return {};
  LevelEdit edit{.added = std::move(*outputs)};
  for (const Run run : plan.inputs) edit.removed.insert(edit.removed.end(), run.begin(), run.end());
  return host.replace(edit);
}

bool has_outlived(const Table& table, std::chrono::microseconds ttl, int64_t now_ns) {
  if (ttl.count() <= 0) return false;
  const IoResult<FileInfo> file = table.files().file_system.stat(table.files().klog);
  return file && is_older_than(file->modified_ns, ttl, now_ns);
}

Result<> drop_oldest(const TableSpace& space, LevelHost& host) {
  const ColumnFamilyConfig& config = space.config;
  const std::shared_ptr<const Levels> levels = host.levels();
  // By their content: parallel flushes may have taken their ids in any order.
  std::vector<TableRef> tables(levels->level(0).begin(), levels->level(0).end());
  std::ranges::sort(tables, {}, [](const TableRef& table) {
    return std::pair(table->meta().max_seq, table->meta().id);
  });

  const int64_t now_ns = space.store->clock().now_ns();
  uint64_t bytes = total_bytes(tables);
  LevelEdit edit;
  for (const TableRef& table : tables) {
    const bool too_many = config.fifo_max_bytes != 0 && bytes > config.fifo_max_bytes;
    // No table goes before an older one, whose deleted and overwritten values would come back.
    if (!too_many && !has_outlived(*table, config.fifo_ttl, now_ns)) break;
    edit.removed.push_back(table);
    bytes -= table->meta().bytes();
  }
  return edit.removed.empty() ? Result<>() : host.replace(edit);
}

}  // namespace

bool compaction_due(const ColumnFamilyConfig& config, const Levels& levels) {
  return config.compaction_style == CompactionStyle::kFifo ||
         overfull_level(config, levels).has_value();
}

Result<> compact(const TableSpace& space, LevelHost& host, size_t threads) {
  if (space.config.compaction_style == CompactionStyle::kFifo) return drop_oldest(space, host);
  for (bool first = true; !host.stopping(); first = false) {
    const std::shared_ptr<const Levels> levels = host.levels();
    const std::optional<size_t> level = overfull_level(space.config, *levels);
    if (!level || (*level == 0 && !first)) break;
    TRY(merge_down(space, host, *levels, *level, threads));
  }
  return {};
}

}  // namespace kelbrant::rivize
