#include "rivize/engine/db_inner.h"

#include <fmt/core.h>

namespace kelbrant::rivize {

DbInner::DbInner(Options given, std::unique_ptr<File> lock_file, std::shared_ptr<TableStore> store)
    : options(std::move(given)),
      lock_file(std::move(lock_file)),
      store(std::move(store)),
      unified_lane(options.unified_memtable ? std::make_shared<Lane>(logs, options) : nullptr) {}

Result<std::unique_ptr<ColumnFamily>> DbInner::make_family(std::string name,
                                                           ColumnFamilyConfig config, size_t slot) {
  const std::optional<Comparator> comparator = Comparator::by_name(config.comparator);
  if (!comparator) {
    return fail(VeskError(VeskError::Kind::kInvalidArgs,
                          fmt::format("unknown comparator {}", config.comparator)));
  }
  TableSpace space{store, std::move(name), std::move(config), *comparator};
  std::shared_ptr<Lane> lane = unified_lane ? unified_lane : std::make_shared<Lane>(logs, space);
  return std::make_unique<ColumnFamily>(std::move(space), slot, std::move(lane));
}

std::vector<Lane*> DbInner::lanes() const {
  if (unified_lane) return {unified_lane.get()};
  std::vector<Lane*> lanes;
  for (const ColumnFamily* family : catalog.families()) lanes.push_back(family->lane.get());
  return lanes;
}

Result<> DbInner::flush() {
  TRY(pipeline.rotate(lanes()));
  return flusher.drain();
}

}  // namespace kelbrant::rivize
