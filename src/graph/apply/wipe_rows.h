// Wipes single rows, each with everything that is derived from it, so that a large wipe can be
// split into many small batches. exec/wipe.h wipes whole groups in this way.

#pragma once

#include <string_view>

#include "graph/apply/context.h"

namespace kelbrant::graph {

Result<> wipe_rows(ApplyContext& ctx, const pb::WipeRows& effect);

// Deletes a node with its edges and the order of its children, which `delete_node` leaves.
Result<> wipe_node(ApplyContext& ctx, const Uuid16& node);

// Deletes a record that the inventory of an installed pack lists. The caller has validated the
// batch (packs/batches.h), and deletes the pack's edges before its nodes.
Result<> wipe_pack_record(ApplyContext& ctx, const keys::PackRecordKey& listed);

// Deletes the saved replies (`dedup.h`) to the batches that worked on an episode or a job.
// Otherwise the same data, stored again, would get the same request ids, and never be worked on.
Result<> forget_enrichment(ApplyContext& ctx, const Uuid16& episode);
Result<> forget_dreaming(ApplyContext& ctx, const Uuid16& job);

// Writes a row that says which group a session belongs to. Otherwise only its checkpoints do: if
// they are deleted and the turns stay, a later wipe of the group still finds the turns by this row.
Result<> detach_session(ApplyContext& ctx, std::string_view group_id, const Uuid16& session);

}  // namespace kelbrant::graph
