#include "pack/install/install_page.h"

#include <utility>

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

kelbrant::Result<> InstallPage::make_room(exec::Batch& batch) const {
  const auto uuid = [](ByteView bytes) { return storage::Uuid16::load(bytes.data()); };
  for (const pb::Effect& record : records_) {
    if (const pb::NodeRecord* const node = record.op.put_node()) {
      TRY(batch.make_room(uuid(node->uuid), graph::Owner::of(*node)));
    } else {
      const pb::EdgeRecord& edge = *record.op.put_edge();
      TRY(batch.make_room(uuid(edge.edge_uuid), graph::Owner::of(edge)));
    }
  }
  return {};
}

pb::EffectsBatch InstallPage::build(const pb::InstalledPack& pack, uint64_t ordinal) {
  return {.request_id = Bytes(as_view(install_request_id(pack.pack_cid, ordinal))),
          .created_at_us = pack.installed_at_us,
          .effects = std::move(records_)};
}

}  // namespace kelbrant::pack
