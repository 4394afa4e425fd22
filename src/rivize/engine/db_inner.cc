#include "rivize/engine/db_inner.h"

#include <fmt/core.h>

namespace kelbrant::rivize {

DbInner::DbInner(Options given, std::unique_ptr<File> lock_file, std::shared_ptr<TableStore> store)
    : options(std::move(given)), lock_file(std::move(lock_file)), store(std::move(store)) {}

Result<std::unique_ptr<ColumnFamily>> DbInner::make_family(std::string name,
                                                           ColumnFamilyConfig config, size_t slot) {
  const std::optional<Comparator> comparator = Comparator::by_name(config.comparator);
  if (!comparator) {
    return fail(
        Error(Error::Kind::kInvalidArgs, fmt::format("unknown comparator {}", config.comparator)));
  }
  TableSpace space{store, std::move(name), std::move(config), *comparator};
  return std::make_unique<ColumnFamily>(std::move(space), slot);
}

Result<> DbInner::flush() {
  TRY(pipeline.rotate());
  return flusher.drain();
}

}  // namespace kelbrant::rivize
