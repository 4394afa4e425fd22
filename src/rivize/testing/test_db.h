// A database for tests of the engine, and short ways to read and write it. A failure after which a
// test cannot go on ends the test program.

#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file.h"
#include "base/testing/test.h"
#include "rivize/db.h"

namespace kelbrant::rivize {

using Rows = std::vector<std::pair<Bytes, Bytes>>;

inline constexpr std::string_view kAbsent = "(absent)";

// Options for the unified layout or the per-family one. The sync mode and the size of the write
// buffer are set for the first; `TestDb` hands them on to the families it creates, unless these are
// to have smaller tables.
Options unified_options(FileSystem& file_system, std::string path = "db");
Options per_family_options(FileSystem& file_system, std::string path = "db");

// Opens a database, and creates those of the families "a", "b" and "c" that it lacks.
class TestDb {
 public:
  static Result<TestDb> open(const Options& options, ColumnFamilyConfig config = {});
  explicit TestDb(const Options& options, ColumnFamilyConfig config = {})
      : TestDb(must(open(options, std::move(config)))) {}

  DB& operator*() { return db_; }
  DB* operator->() { return &db_; }
  ColumnFamily& operator[](std::string_view family) const;

  // Each is one transaction.
  Result<> put(std::string_view family, ByteView key, ByteView value,
               std::chrono::nanoseconds ttl = {});
  Result<> remove(std::string_view family, ByteView key);
  Bytes get(std::string_view family, ByteView key) const;
  Rows rows(std::string_view family) const;

 private:
  explicit TestDb(DB db) : db_(std::move(db)) {}

  DB db_;
};

// The key's value, or `kAbsent`.
Bytes value_of(Txn& txn, ColumnFamily& family, ByteView key);

// From the first key on.
Rows rows_of(Iterator iterator);

// The sorted names in a directory that end like this.
std::vector<std::string> names_in(FileSystem& file_system, const std::string& dir,
                                  std::string_view ending);

}  // namespace kelbrant::rivize
