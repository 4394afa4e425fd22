#include "rivize/table/table_files.h"

#include <charconv>

#include <fmt/core.h>

namespace kelbrant::rivize {

TableFiles::TableFiles(FileSystem& file_system, std::string_view dir, uint64_t id)
    : file_system(file_system),
      klog(fmt::format("{}/{}.klog", dir, id)),
      vlog(fmt::format("{}/{}.vlog", dir, id)) {}

void TableFiles::remove() const {
  (void)file_system.remove(klog);
  (void)file_system.remove(vlog);
}

std::optional<uint64_t> table_id_of(std::string_view file_name) {
  if (file_name.starts_with('+')) file_name.remove_prefix(1);
  uint64_t id = 0;
  const char* const end = file_name.data() + file_name.size();
  const auto [digits_end, error] = std::from_chars(file_name.data(), end, id);
  const std::string_view extension(digits_end, end);
  if (error != std::errc() || (extension != ".klog" && extension != ".vlog")) return std::nullopt;
  return id;
}

}  // namespace kelbrant::rivize
