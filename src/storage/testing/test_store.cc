#include "storage/testing/test_store.h"

#include "storage/keys.h"
#include "storage/scan.h"

namespace kelbrant::storage {

StoreOptions test_store_options(FileSystem& file_system) {
  return {.budget = MemoryBudget::from_ceiling(uint64_t{4} << 30, "test"),
          .no_fsync = false,
          .file_system = &file_system};
}

ShardRows shard_rows(const ShardView& at) {
  ShardRows rows;
  for (const Family& family : kFamilies) {
    must(scan_prefix(at.txn, at.store[family.id], keys::shard_prefix(at.shard),
                     [&](ByteView key, ByteView value) {
                       rows.emplace_hint(rows.end(), std::pair(family.id, Bytes(key)), value);
                     }));
  }
  return rows;
}

ShardRows shard_rows(const Store& store, uint32_t shard) {
  rivize::Txn txn = store.begin();
  return shard_rows({txn, store, shard});
}

ShardRows replicated_rows(const Store& store, uint32_t shard) {
  ShardRows rows = shard_rows(store, shard);
  std::erase_if(rows, [](const auto& row) {
    return kFamilies[std::to_underlying(row.first.first)].origin != Family::kReplicated;
  });
  return rows;
}

TestStore::TestStore(StoreOptions options) : options_(std::move(options)) { reopen(); }

void TestStore::put(Cf family, ByteView key, ByteView value) const {
  rivize::Txn txn = store_->begin();
  must(txn.put((*store_)[family], key, value));
  must(txn.commit());
}

void TestStore::remove(Cf family, ByteView key) const {
  rivize::Txn txn = store_->begin();
  must(txn.remove((*store_)[family], key));
  must(txn.commit());
}

std::optional<Bytes> TestStore::get(Cf family, ByteView key) const {
  rivize::Txn txn = store_->begin();
  return std::optional<Bytes>(must(txn.find((*store_)[family], key)));
}

void TestStore::reopen() {
  close();
  store_ = must(Store::open(path(), options_));
}

}  // namespace kelbrant::storage
