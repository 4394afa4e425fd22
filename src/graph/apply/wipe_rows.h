// Wiping row by row, so that much can go in many small batches: each row takes with it what is
// stored because of it. Who goes through a whole group in this way is exec/wipe.h.

#pragma once

#include <string_view>

#include "graph/apply/context.h"

namespace kelbrant::graph {

Result<> wipe_rows(ApplyContext& ctx, const pb::WipeRows& effect);

// With its edges, and with what a mere deletion leaves.
Result<> wipe_node(ApplyContext& ctx, const Uuid16& node);

// A record that the inventory of an installed pack lists, once the batch has been found to be in
// order (packs/batches.h). The pack's edges go before its nodes.
Result<> wipe_pack_record(ApplyContext& ctx, const keys::PackRecordKey& listed);

// Forgets the replies to the batches that moved an episode or a job on. Its uuid follows from what
// it is about: the same data, stored again, would be answered as done and never be worked on.
Result<> forget_enrichment(ApplyContext& ctx, const Uuid16& episode);
Result<> forget_dreaming(ApplyContext& ctx, const Uuid16& job);

// Only through its checkpoints is a session's group known. Where they go and the turns stay, a row
// remembers it, so that a later wipe of the group still finds them.
Result<> detach_session(ApplyContext& ctx, std::string_view group_id, const Uuid16& session);

}  // namespace kelbrant::graph
