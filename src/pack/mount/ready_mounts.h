// The packs that groups have mounted and can use. A node that has none of these has no mounts.

#pragma once

#include <string_view>
#include <vector>

#include "base/result.h"
#include "wire/pb/pack.h"
#include "wire/status.h"

namespace kelbrant::pack {

struct ReadyMount {
  pb::PackMount mount;
  pb::InstalledPack pack;  // in state READY
};

// Any thread may use it.
class ReadyMounts {
 public:
  virtual ~ReadyMounts() = default;

  // In the order of their CIDs, as this node's replica of the catalog has them. Rows that
  // contradict each other are left out. LIMIT_EXCEEDED for a group with too many mounts.
  virtual Result<std::vector<ReadyMount>, wire::Status> of_group(
      std::string_view group_id) const = 0;
};

}  // namespace kelbrant::pack
