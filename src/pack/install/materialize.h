// Turns the records of a pack into those that a shard stores: tagged with the pack, so that they
// can be found, cited and removed as one. The same record always becomes the same bytes, but for
// the ids of its labels or its type, which are the shard's own.

#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "graph/schema.h"
#include "pack/fault.h"
#include "pack/format/item.h"
#include "pack/stamps.h"
#include "wire/pb/effects.h"
#include "wire/pb/pack.h"
#include "wire/pb/records.h"

namespace kelbrant::pack {

// What readers are told of the citations that a pack's records name.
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

struct MaterializedRecord {
  // Stands for the ids of labels and edge types. No real one takes more bytes.
  static constexpr uint32_t kNoId = 0xffffffff;

  // A `put_node` or a `put_edge`, with `kNoId` in place of each such id.
  pb::Effect effect;
  // What these ids stand for, in their order: the node's labels, or the edge's one type.
  std::vector<std::string> names;

  bool is_node() const { return effect.op.put_node() != nullptr; }

  // Puts in the shard's ids; false if it does not know all the names.
  bool resolve(const graph::SchemaRegistry& registry);
};

class Materializer {
 public:
  // The citations must outlive it. `pack_cid` is the CID in its 36 bytes.
  Materializer(ByteView pack_cid, uint64_t pack_scope, const CitationIndex& citations);

  Checked<MaterializedRecord> materialize(LogicalRecord record) const;

 private:
  Checked<MaterializedRecord> materialize_node(pb::PackNode node) const;
  Checked<MaterializedRecord> materialize_edge(pb::PackEdge edge) const;
  template <typename Record>
  Checked<> stamp_common(Attributes& attributes, Record& record) const;

  const Bytes pack_cid_;
  const std::string hex_cid_;
  const std::string group_id_;
  const Bytes acl_tag_;
  const CitationIndex& citations_;
};

}  // namespace kelbrant::pack
