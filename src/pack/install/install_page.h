// The records of one batch of an install. Where one batch ends and the next begins depends on the
// pack alone, so that an install that goes on elsewhere cuts the same batches, under the same
// request ids, and loses no record.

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

// Ids of labels and edge types never come back, and all groups share them, so packs may not take
// more than the first half.
inline constexpr uint32_t kMaxPackSchemaId = 32'767;

// The id of a name that a record of a pack has, which becomes one of the batch's assignments even
// if the shard knows it already. Nothing if packs may not take a new one.
std::optional<uint32_t> assign_pack_name(std::string_view name,
                                         graph::SchemaRegistry::Interned interned,
                                         graph::SchemaRegistry::Assignments& assignments);

class InstallPage {
 public:
  static constexpr size_t kMaxRecords = 256;
  static constexpr uint64_t kMaxBytes = 4 << 20;
  static constexpr uint64_t kFrameBytes = 64;  // the batch's fixed fields have fewer

  // Of a batch with this record alone.
  static uint64_t size_of_one(const MaterializedRecord& record);

  // Takes the record unless the page is full; a record that fits alone always fits an empty page.
  bool add(MaterializedRecord& record);

  bool empty() const { return records_.empty(); }

  // The batch, for which this is the page number `ordinal` of the pack. It is only asked for once.
  exec::Result<pb::EffectsBatch> build(const storage::Store& store, uint32_t shard,
                                       graph::SchemaCache& schemas, const pb::InstalledPack& pack,
                                       uint64_t ordinal);

 private:
  std::vector<MaterializedRecord> records_;
  // Of the records, which keep the texts.
  std::set<std::string_view> labels_;
  std::set<std::string_view> etypes_;
  uint64_t bytes_ = kFrameBytes;
};

}  // namespace kelbrant::pack
