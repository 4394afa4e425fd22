#include "storage/testing/shard_image.h"

#include <limits>

#include "base/testing/fault_file_system.h"

namespace kelbrant::storage {

Result<Bytes> export_shard(const Store& store, uint32_t shard) {
  FaultFileSystem memory(1);
  rivize::Txn view = store.begin();
  TRY(spool_shard_to_file(store, view, shard, "image", memory));
  return TRY(memory.read_file("image", std::numeric_limits<uint64_t>::max()));
}

Result<> import_shard(const Store& store, uint32_t shard, ByteView image) {
  FaultFileSystem memory(1);
  const auto file = TRY(memory.open("image", OpenMode::kReplace));
  TRY(file->write_at(0, image));
  return import_shard_streaming(store, shard, *file);
}

}  // namespace kelbrant::storage
