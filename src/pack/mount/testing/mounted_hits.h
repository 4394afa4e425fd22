// What a search finds in a mounted pack, without pack or search.

#pragma once

#include <algorithm>
#include <string>
#include <utility>

#include "base/hash/cid.h"
#include "base/testing/test.h"
#include "pack/install/materialize.h"
#include "pack/mount/attribution.h"
#include "storage/uuid.h"

namespace kelbrant::pack {

class MountedHits {
 public:
  static Bytes local_id(char number) { return Bytes(15, 'l') + number; }
  static Bytes citation_id() { return Bytes(16, 'c'); }

  const pb::InstalledPack& pack() const { return *pack_; }

  MountedScopes mounts(float trust_weight, bool allow_procedures = false) const {
    const pb::PackMount mount{.group_id = "g",
                              .pack_cid = pack_->pack_cid,
                              .pack_scope_id = pack_->pack_scope_id,
                              .enabled = true,
                              .trust_weight = trust_weight,
                              .allow_procedures = allow_procedures};
    return {{pack_->pack_scope_id, {mount, pack_}}};
  }

  // A hit for the pack's next node.
  cluster::HydratedResult node(pb::PackNode content, float score = 1) {
    content.local_id = local_id(next_++);
    const bool is_procedure = std::ranges::count(content.labels, "Procedure") > 0;
    pb::Effect record = must(materializer_.materialize(std::move(content)));
    cluster::HydratedResult found = hit(std::move(*record.op.put_node()), score);
    found.is_procedure = is_procedure;
    return found;
  }

  static cluster::HydratedResult of_group(const std::string& uuid, float score) {
    cluster::HydratedResult found = hit({.uuid = Bytes(16, 'u')}, score);
    found.result.uuid = uuid;
    return found;
  }

 private:
  static cluster::HydratedResult hit(pb::NodeRecord record, float score) {
    const auto uuid = *storage::Uuid16::from_bytes(record.uuid);
    return {.shard = 0,
            .result = {.uuid = storage::uuid_text(uuid), .score = score},
            .node = std::make_shared<exec::Node>(uuid, std::move(record))};
  }

  static Cid cid() { return {Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'p')}; }

  const std::shared_ptr<const pb::InstalledPack> pack_ =
      std::make_shared<const pb::InstalledPack>(pb::InstalledPack{.pack_cid = cid().to_bytes(),
                                                                  .pack_scope_id = 7,
                                                                  .state = pb::PackState::kReady,
                                                                  .title = "Pies",
                                                                  .semantic_version = "1.0.0",
                                                                  .author_dids = {"did:key:z"}});
  const CitationIndex citations_{
      {{.local_id = citation_id(), .source_url = "https://pie.org", .title = "On pies"}}};
  const storage::SchemaRegistry names_;
  const Materializer materializer_{pack_->pack_cid, pack_->pack_scope_id, citations_, names_};
  char next_ = 0;
};

}  // namespace kelbrant::pack
