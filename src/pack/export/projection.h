// Stored records as packs carry them. What belongs to this memory alone stays behind: who may see a
// record, where it lies, its vectors. So does an attribute that no pack can hold, such as a number
// that is not finite. Texts are brought into NFC; of keys or labels that are equal then, the first
// stays.

#pragma once

#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "graph/schema.h"
#include "pack/export/export_error.h"
#include "pack/stamps.h"
#include "wire/pb/pack.h"
#include "wire/pb/records.h"

namespace kelbrant::pack {

// The name of a record within a pack: its uuid, unless it came from a pack with another one.
ExportResult<Bytes> local_id(ByteView uuid, const Attributes& attributes);

ExportResult<pb::PackValue> project_value(const pb::PValue& value, uint64_t depth = 1);

// In what follows, ids are those within the pack.

ExportResult<pb::PackNode> project_node(pb::NodeRecord node, Bytes id,
                                        const graph::SchemaRegistry& schema);

struct EdgeIds {
  Bytes edge;
  Bytes source;
  Bytes target;
  std::vector<Bytes> citations;
};
ExportResult<pb::PackEdge> project_edge(pb::EdgeRecord edge, EdgeIds ids,
                                        const graph::SchemaRegistry& schema);

// How much a citation of the node adds to each record that has it; 0 if nobody has said how to cite
// the node. Such a one is no source: a turn's text and name are what was said in private.
uint32_t citation_size(const Attributes& attributes);

// A node as the source of facts, in no other words than its `citation.` attributes, and its
// content, which goes by the same id.
ExportResult<pb::PackCitation> project_citation(const pb::NodeRecord& node, Bytes id);
ExportResult<pb::PackEvidence> project_evidence(const pb::NodeRecord& node, Bytes id);

}  // namespace kelbrant::pack
