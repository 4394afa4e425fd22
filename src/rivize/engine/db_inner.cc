#include "rivize/engine/db_inner.h"

#include <fmt/core.h>

namespace kelbrant::rivize {

DbInner::DbInner(Options given, std::unique_ptr<File> lock_file, std::shared_ptr<TableStore> store)
    : options(std::move(given)),
      lock_file(std::move(lock_file)),
      store(std::move(store)),
      unified_buffer(options.unified_memtable ? std::make_shared<WriteBuffer>(logs, options)
                                              : nullptr) {}

Result<std::unique_ptr<ColumnFamily>> DbInner::make_family(std::string name,
                                                           ColumnFamilyConfig config, size_t slot) {
  const std::optional<Comparator> comparator = Comparator::by_name(config.comparator);
  if (!comparator) {
    return fail(
        Error(Error::Kind::kInvalidArgs, fmt::format("unknown comparator {}", config.comparator)));
  }
  TableSpace space{store, std::move(name), std::move(config), *comparator};
  std::shared_ptr<WriteBuffer> buffer =
      unified_buffer ? unified_buffer : std::make_shared<WriteBuffer>(logs, space);
  return std::make_unique<ColumnFamily>(std::move(space), slot, std::move(buffer));
}

std::vector<WriteBuffer*> DbInner::buffers() const {
  if (unified_buffer) return {unified_buffer.get()};
  std::vector<WriteBuffer*> buffers;
  for (const ColumnFamily* family : catalog.families()) buffers.push_back(family->buffer.get());
  return buffers;
}

Result<> DbInner::flush() {
  TRY(pipeline.rotate(buffers()));
  return flusher.drain();
}

}  // namespace kelbrant::rivize
