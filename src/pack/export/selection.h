// Which of a group's records a client wants in a pack.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "pack/export/export_error.h"
#include "storage/ids.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// A set of `PackContentCategory`.
class Categories {
 public:
  void add(pb::PackContentCategory category) { bits_ |= bit(category); }
  bool has(pb::PackContentCategory category) const { return bits_ & bit(category); }
  bool empty() const { return bits_ == 0; }

 private:
  static uint8_t bit(pb::PackContentCategory category) {
    return static_cast<uint8_t>(1 << std::to_underlying(category));
  }

  uint8_t bits_ = 0;
};

struct PackSelection {
  static constexpr uint32_t kMaxClosureDepth = 8;
  static constexpr uint64_t kMaxOutputBytes = 512 << 20;

  // INVALID_ARGUMENT unless the request is in order.
  static kelbrant::Result<PackSelection> from_request(pb::ExportPackRequest request);

  Categories categories;
  std::vector<storage::Uuid16> include;   // sorted; empty: any record may be chosen
  std::vector<storage::Uuid16> evidence;  // sorted; citations that leave with their content
  std::vector<std::string> edge_types;    // sorted; empty: all built-in ones
  std::string topic;                      // to be found in a name, a summary or a fact
  std::vector<pb::PackExportFilter> filters;
  uint32_t closure_depth = 0;  // how many edges to follow from what was chosen
  uint64_t max_output_bytes = kMaxOutputBytes;
};

}  // namespace kelbrant::pack
