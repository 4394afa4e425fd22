#include "rivize/testing/test_db.h"

#include <algorithm>
#include <utility>

namespace kelbrant::rivize {

Options unified_options(FileSystem& file_system, std::string path) {
  return {.path = std::move(path), .unified_memtable = true, .file_system = &file_system};
}

Options per_family_options(FileSystem& file_system, std::string path) {
  return {.path = std::move(path), .file_system = &file_system};
}

Result<TestDb> TestDb::open(const Options& options, ColumnFamilyConfig config) {
  DB db = TRY(DB::open(options));
  config.sync_mode = options.unified_sync_mode;
  config.sync_interval = options.unified_sync_interval;
  config.write_buffer_size = std::min(config.write_buffer_size, options.unified_write_buffer);
  config.max_immutable_memtables = options.max_unified_immutables;
  std::vector<ColumnFamilyDef> missing;
  for (const char* name : {"a", "b", "c"}) {
    if (db.get_column_family(name) == nullptr) missing.push_back({name, config});
  }
  if (!missing.empty()) TRY(db.create_column_families(std::move(missing)));
  return TestDb(std::move(db));
}

ColumnFamily& TestDb::operator[](std::string_view family) const {
  ColumnFamily* const found = db_.get_column_family(family);
  INVARIANT(found != nullptr, "the test's family exists");
  return *found;
}

Result<> TestDb::put(std::string_view family, ByteView key, ByteView value,
                     std::chrono::nanoseconds ttl) {
  Txn txn = db_.begin();
  TRY(txn.put((*this)[family], key, value, ttl));
  return txn.commit();
}

Result<> TestDb::remove(std::string_view family, ByteView key) {
  Txn txn = db_.begin();
  TRY(txn.remove((*this)[family], key));
  return txn.commit();
}

Bytes TestDb::get(std::string_view family, ByteView key) const {
  Txn txn = db_.begin();
  return value_of(txn, (*this)[family], key);
}

Rows TestDb::rows(std::string_view family) const {
  return rows_of(db_.begin().new_iterator((*this)[family]));
}

Bytes value_of(Txn& txn, ColumnFamily& family, ByteView key) {
  return Bytes(must(txn.find(family, key)).value_or(kAbsent));
}

Rows rows_of(Iterator iterator) {
  Rows rows;
  for (iterator.seek_to_first(); iterator.valid(); iterator.next()) {
    rows.emplace_back(iterator.key(), iterator.value());
  }
  must(iterator.status());
  return rows;
}

std::vector<std::string> names_in(FileSystem& file_system, const std::string& dir,
                                  std::string_view ending) {
  std::vector<std::string> names = must(file_system.list(dir));
  std::erase_if(names, [&](const std::string& name) { return !name.ends_with(ending); });
  std::ranges::sort(names);
  return names;
}

}  // namespace kelbrant::rivize
