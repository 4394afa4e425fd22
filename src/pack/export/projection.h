// Converts stored records into those of packs. Access rights, placement and vectors are left out,
// and so are attributes that no pack can hold, such as a number that is not finite. Texts are
// brought into NFC; of keys or labels that are equal then, the first stays.

#pragma once

#include <vector>

#include "base/bytes.h"
#include "pack/export/export_error.h"
#include "pack/stamps.h"
#include "storage/schema_registry.h"
#include "wire/pb/pack.h"
#include "wire/pb/records.h"

namespace kelbrant::pack {

// The pack-local id of a record: its uuid, or for a copy from a pack, the id that it had there.
kelbrant::Result<Bytes> local_id(ByteView uuid, const Attributes& attributes);

kelbrant::Result<pb::PackValue> project_value(const pb::PValue& value, uint64_t depth = 1);

// The ids below are pack-local.

// `names` are those of the shard, and have those of the record.
kelbrant::Result<pb::PackNode> project_node(pb::NodeRecord node, Bytes id,
                                            const storage::SchemaRegistry& names);

struct EdgeIds {
  Bytes edge;
  Bytes source;
  Bytes target;
  std::vector<Bytes> citations;
};
kelbrant::Result<pb::PackEdge> project_edge(pb::EdgeRecord edge, EdgeIds ids,
                                            const storage::SchemaRegistry& names);

// How many bytes a citation of the node adds to each record that cites it. 0 if the node has no
// `citation.` attributes: then it is never cited, because the text and name of a turn are private.
uint32_t citation_size(const Attributes& attributes);

// A node as a citation, made from its `citation.` attributes alone, and as evidence, which is its
// content under the same id.
kelbrant::Result<pb::PackCitation> project_citation(const pb::NodeRecord& node, Bytes id);
kelbrant::Result<pb::PackEvidence> project_evidence(const pb::NodeRecord& node, Bytes id);

}  // namespace kelbrant::pack
