// The records of one batch of an install. The boundaries of batches depend on the pack alone, so an
// install that is resumed on another node cuts the same batches, under the same request ids, and
// loses no record.

#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "exec/error.h"
#include "graph/schema.h"
#include "pack/install/materialize.h"
#include "storage/store.h"
#include "wire/pb/effects.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// Packs may take only the first half of the ids for labels and edge types, because all groups share
// them, and they are never freed.
inline constexpr uint32_t kMaxPackSchemaId = 32'767;

// The id for a label or edge type of a pack. Unless it is built in, it is added to the batch's
// assignments, even if the shard has it already. Nothing if packs may not take a new one.
std::optional<uint32_t> assign_pack_name(std::string_view name,
                                         graph::SchemaRegistry::Interned interned,
                                         graph::SchemaRegistry::Assignments& assignments);

class InstallPage {
 public:
  static constexpr size_t kMaxRecords = 256;
  static constexpr uint64_t kMaxBytes = 4 << 20;  // with one record, which has many new names
  static constexpr uint64_t kFullBytes = 1
                                         << 20;  // with several: each of their words has rows, too
  static constexpr uint64_t kFrameBytes = 64;    // the batch's fixed fields have fewer

  // The size of a batch with this record alone.
  static uint64_t size_of_one(const MaterializedRecord& record);

  // Takes the record unless the page is full; a record that fits alone always fits an empty page.
  bool add(MaterializedRecord& record);

  bool empty() const { return records_.empty(); }

  // An ordinary batch that removes what others have stored under the ids of the records, which
  // anyone can compute who knows the pack. To be committed before the page; usually nothing.
  exec::Result<std::optional<pb::EffectsBatch>> make_room(const storage::Store& store,
                                                          uint32_t shard) const;

  // The batch for page number `ordinal` of the pack. Call it only once: it moves the records out.
  exec::Result<pb::EffectsBatch> build(const storage::Store& store, uint32_t shard,
                                       graph::SchemaCache& schemas, const pb::InstalledPack& pack,
                                       uint64_t ordinal);

 private:
  std::vector<MaterializedRecord> records_;
  // The names in the records, as views of their texts.
  std::set<std::string_view> labels_;
  std::set<std::string_view> etypes_;
  uint64_t bytes_ = kFrameBytes;
};

}  // namespace kelbrant::pack
