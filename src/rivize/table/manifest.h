// The catalogue of a database: its column families, their settings and their tables. A table file
// that the MANIFEST does not list is no part of the database. The file is never appended to; it is
// replaced whole, so a crash leaves the old one or the new one (see docs/manifest-format.md).

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/files/file.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

// Whether all families share one write-ahead log, or each has its own.
enum class WalLayout : uint8_t { kPerColumnFamily = 0, kUnified = 1 };

// "PerColumnFamily" or "Unified".
std::string_view wal_layout_name(WalLayout layout);

// The record of one table.
struct SstMeta {
  uint64_t id = 0;  // its files are named after it
  uint32_t level = 0;
  uint64_t entries = 0;
  uint64_t tombstones = 0;
  uint64_t max_seq = 0;
  uint64_t klog_bytes = 0;
  uint64_t vlog_bytes = 0;  // 0 without a value log
  Bytes smallest;
  Bytes largest;
  std::optional<std::string> partition;
  std::optional<std::string> tier;     // none for the family's own directory
  std::optional<uint64_t> created_ns;  // since the UNIX epoch

  uint64_t bytes() const { return klog_bytes + vlog_bytes; }
  bool operator==(const SstMeta&) const = default;
};

struct CfManifest {
  std::string name;
  Bytes config;                 // an encoded `ColumnFamilyConfig`
  std::vector<SstMeta> tables;  // level by level
  // All of the family that was committed up to here is in its tables, or was there until a merge
  // dropped it. Older versions do not tell.
  std::optional<uint64_t> flushed_seq = {};

  bool operator==(const CfManifest&) const = default;
};

struct Manifest {
  std::vector<CfManifest> column_families;
  uint64_t next_file = 1;
  uint64_t last_seq = 0;
  WalLayout wal_layout = WalLayout::kPerColumnFamily;

  // Whether all families have a `flushed_seq`.
  bool tells_what_is_flushed() const;

  Bytes encode() const;
  // `InvalidDb` if it is of another version, `Corruption` if it is damaged.
  static Result<Manifest> decode(ByteView bytes);

  // The MANIFEST of the database in `dir`; an empty one if there is no such file. `InvalidDb` if
  // there are tables or logged commits without it, which a new database would overwrite.
  static Result<Manifest> load(FileSystem& file_system, const std::string& dir);

  // Durable on success. After a failure the file is the old or the new one. One save at a time.
  IoResult<> save(FileSystem& file_system, const std::string& dir) const;

  bool operator==(const Manifest&) const = default;
};

}  // namespace kelbrant::rivize
