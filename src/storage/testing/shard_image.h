// A shard's snapshot as bytes, which tests compare, keep and damage.

#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "storage/snapshot/snapshot.h"

namespace kelbrant::storage {

Result<Bytes> export_shard(const Store& store, uint32_t shard);
Result<> import_shard(const Store& store, uint32_t shard, ByteView image);

}  // namespace kelbrant::storage
