#include "pack/install/install_page.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "graph/takeover.h"
#include "pack/format/identity.h"
#include "wire/codec.h"

namespace kelbrant::pack {

bool InstallPage::add(pb::Effect& record) {
  const uint64_t size = wire::encoded_size(record);
  if (!empty() && (records_.size() == kMaxRecords || bytes_ + size > kMaxBytes)) return false;
  bytes_ += size;
  records_.push_back(std::move(record));
  return true;
}

kelbrant::Result<std::optional<pb::EffectsBatch>> InstallPage::make_room(
    const storage::Store& store, uint32_t shard) const {
  pb::EffectsBatch batch{.shard_id = shard};
  rivize::Txn txn = store.begin();
  const auto evict = [&](ByteView uuid, const graph::Owner& owner) -> kelbrant::Result<> {
    std::ranges::move(
        TRY(graph::take_over({txn, store, shard}, storage::Uuid16::load(uuid.data()), owner)),
        std::back_inserter(batch.effects));
    return {};
  };
  for (const pb::Effect& record : records_) {
    if (const pb::NodeRecord* const node = record.op.put_node()) {
      TRY(evict(node->uuid, graph::Owner::of(*node)));
    } else {
      const pb::EdgeRecord& edge = *record.op.put_edge();
      TRY(evict(edge.edge_uuid, graph::Owner::of(edge)));
    }
  }
  if (batch.effects.empty()) return std::nullopt;
  return batch;
}

pb::EffectsBatch InstallPage::build(uint32_t shard, const pb::InstalledPack& pack,
                                    uint64_t ordinal) {
  return {.shard_id = shard,
          .request_id = Bytes(as_view(install_request_id(pack.pack_cid, ordinal))),
          .created_at_us = pack.installed_at_us,
          .effects = std::move(records_),
          .write_origin = pb::WriteOrigin::kPackInstall};
}

}  // namespace kelbrant::pack
