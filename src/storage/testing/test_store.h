// A new shard store for one test, and short ways to put rows into it and look at them.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/bytes.h"
#include "base/testing/test.h"
#include "storage/shard_view.h"
#include "storage/testing/samples.h"

namespace kelbrant::storage {

// Options that depend neither on the machine nor on the environment.
StoreOptions test_store_options(FileSystem& file_system = FileSystem::real());

// Every row of a shard, to compare two states.
using ShardRows = std::map<std::pair<Cf, Bytes>, Bytes>;
ShardRows shard_rows(const ShardView& at);
ShardRows shard_rows(const Store& store, uint32_t shard);
// Only the replicated rows.
ShardRows replicated_rows(const Store& store, uint32_t shard);

// A store in a directory of its own. Any failure of the store ends the test program.
class TestStore {
 public:
  explicit TestStore(StoreOptions options = test_store_options());

  Store& operator*() const { return *store_; }
  Store* operator->() const { return store_.get(); }
  operator Store&() const { return *store_; }
  const std::shared_ptr<Store>& shared() const { return store_; }
  const std::string& path() const { return dir_.path(); }

  // Each in a transaction of its own.
  void put(Cf family, ByteView key, ByteView value = {}) const;
  void remove(Cf family, ByteView key) const;
  std::optional<Bytes> get(Cf family, ByteView key) const;

  // Closing moves all rows into table files. `reopen` closes first, if need be.
  void close() { store_.reset(); }
  void reopen();

 private:
  TempDir dir_;
  StoreOptions options_;
  std::shared_ptr<Store> store_;
};

}  // namespace kelbrant::storage
