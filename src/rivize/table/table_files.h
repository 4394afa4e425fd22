// The names of a table's files: N.klog for its keys, and N.vlog if it has large values.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/files/file.h"

namespace kelbrant::rivize {

// What comes before a column family's name in the name of its directory.
inline constexpr std::string_view kFamilyDirPrefix = "cf-";

struct TableFiles {
  TableFiles(FileSystem& file_system, std::string_view dir, uint64_t id);

  // Failures are ignored: the next open removes what is left.
  void remove() const;

  FileSystem& file_system;
  std::string klog;
  std::string vlog;
};

// The id in the name of a table's file; none for any other name.
std::optional<uint64_t> table_id_of(std::string_view file_name);

}  // namespace kelbrant::rivize
