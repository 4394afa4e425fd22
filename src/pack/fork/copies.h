// Copies selected records of a pack into a group. A copy's uuid is derived from the group and the
// record, so a repeated fork is idempotent: it skips copies that are there, and fails with a
// conflict, rather than overwrite it, where the group has changed one. Others can compute the uuid,
// too: what they have stored there is removed.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "exec/engine.h"
#include "pack/fault.h"
#include "pack/fork/selection.h"
#include "storage/store.h"

namespace kelbrant::pack {

// What all copies of one fork have in common.
struct Fork {
  Fork(const pb::ForkPackRequest& request, const pb::InstalledPack& pack, int64_t at_us);

  std::string group_id;
  std::string operation_id;
  Bytes pack_cid;
  std::string version;  // of the pack
  std::string origin;   // who answers for the copies
  int64_t forked_at_us = 0;
};

// The records that have no copy yet. Fails if any record cannot be copied, so that such a fork does
// not begin. This is slow for a large pack, so call it outside the write gate. If the operation was
// begun before, all copies carry the time of that.
kelbrant::Result<std::vector<const SelectedRecord*>> missing_copies(
    const storage::Store& store, uint32_t shard, Fork& fork,
    std::span<const SelectedRecord> records);

// The records that one batch copies. Other writers get their turn between batches.
using ForkPage = std::span<const SelectedRecord* const>;
ForkPage first_page(ForkPage records);

// Gives ids to the labels and edge types that the group's shard does not know. To be called with
// all records before the first page is copied.
kelbrant::Result<> add_names(exec::Engine& engine, std::string_view group_id, ForkPage records);

kelbrant::Result<> add_copies(exec::Batch& batch, const Fork& fork, ForkPage page);

// Adds the fork's marker. Sets the time that all copies carry to that of the first attempt.
kelbrant::Result<> add_marker(exec::Batch& batch, Fork& fork);

}  // namespace kelbrant::pack
