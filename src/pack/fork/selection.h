// Which records of a pack a fork copies: those that it names, or all, and the ends of every edge
// among them. Each record that comes from the source is checked here, whether it is chosen or not.

#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "edge/status.h"
#include "pack/stamps.h"
#include "storage/ids.h"
#include "wire/pb/pack.h"
#include "wire/pb/raft.h"

namespace kelbrant::pack {

// Kept encoded, because a decoded record can take many times as much memory.
struct SelectedRecord {
  pb::PackSourceRecord decode() const;

  // The place among all records of the pack, in the order of their local ids: the same in every
  // fork.
  uint64_t ordinal = 0;
  storage::Uuid16 local_id;
  // Of an edge, the local ids of its ends.
  std::optional<std::pair<storage::Uuid16, storage::Uuid16>> ends;
  Bytes encoded;
};

struct SelectedRecords {
  std::vector<SelectedRecord> records;     // the nodes, then the edges, each by their local ids
  std::vector<storage::Uuid16> local_ids;  // of all of them, in ascending order
};

class ForkSelection {
 public:
  // Of a valid request. Both must outlive the selection.
  ForkSelection(const pb::InstalledPack& pack, const pb::ForkPackRequest& request)
      : pack_(pack), request_(request) {}

  // To be called with all records of the pack, the nodes before the edges.
  edge::Result<> add(const pb::PackSourceRecord& record);

  edge::Result<SelectedRecords> select() &&;

 private:
  edge::Result<storage::Uuid16> identify(ByteView acl_tag, ByteView uuid,
                                         const Attributes& attributes, std::string_view kind) const;
  bool is_named(const storage::Uuid16& local_id) const;
  edge::Result<size_t> place_of(const storage::Uuid16& local_id) const;

  const pb::InstalledPack& pack_;
  const pb::ForkPackRequest& request_;
  std::vector<SelectedRecord> records_;
  std::unordered_map<storage::Uuid16, storage::Uuid16> nodes_;  // from their uuids to local ids
};

}  // namespace kelbrant::pack
