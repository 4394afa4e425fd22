// Turns the records of a pack into those that a shard stores: tagged with the pack, so that they
// can be found, cited and removed as one. The result is deterministic.

#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "pack/fault.h"
#include "pack/format/item.h"
#include "pack/stamps.h"
#include "storage/schema_registry.h"
#include "wire/pb/effects.h"
#include "wire/pb/pack.h"
#include "wire/pb/records.h"

namespace kelbrant::pack {

// The summaries of the citations that a pack's records refer to.
class CitationIndex {
 public:
  CitationIndex() = default;
  // In ascending order of their ids.
  explicit CitationIndex(std::vector<pb::PackCitationSummary> summaries)
      : summaries_(std::move(summaries)) {}

  // Null if the pack has no such citation.
  const pb::PackCitationSummary* find(ByteView local_id) const;

  size_t size() const { return summaries_.size(); }

 private:
  std::vector<pb::PackCitationSummary> summaries_;
};

class Materializer {
 public:
  // `pack_cid` is the CID in its 36 bytes. The others must outlive it; `names` are those of the
  // shard, which must know all labels and edge types of the records.
  Materializer(ByteView pack_cid, uint64_t pack_scope, const CitationIndex& citations,
               const storage::SchemaRegistry& names);

  // Returns a `put_node` or a `put_edge`.
  Checked<pb::Effect> materialize(LogicalRecord record) const;

 private:
  Checked<pb::Effect> materialize_node(pb::PackNode node) const;
  Checked<pb::Effect> materialize_edge(pb::PackEdge edge) const;
  template <typename Record>
  Checked<> stamp_common(Attributes& attributes, Record& record) const;

  const Bytes pack_cid_;
  const std::string hex_cid_;
  const std::string group_id_;
  const Bytes acl_tag_;
  const CitationIndex& citations_;
  const storage::SchemaRegistry& names_;
};

}  // namespace kelbrant::pack
