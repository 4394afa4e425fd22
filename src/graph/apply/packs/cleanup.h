// The removal of an installed pack: its records and the chunks of its file go some at a time
// (wipe_rows.h). A last batch proves that nothing is left, and its receipt answers it whenever it
// is repeated.

#pragma once

#include <optional>
#include <string_view>

#include "graph/applied.h"
#include "graph/apply/context.h"

namespace kelbrant::graph {

// Deletes a record that the inventory lists, with all that hangs on it; edges must go before their
// nodes. Fails if the record is not there, not of the pack, or not of this group, if one is given.
Result<> delete_pack_record(ApplyContext& ctx, const keys::PackRecordKey& listed,
                            std::optional<std::string_view> group_id = std::nullopt);

// Deletes what the inventory still lists, and fails unless that was all of the pack.
Result<> finish_pack_cleanup(ApplyContext& ctx, const pb::WipeData& wipe);

// The reply that the last batch of a removal got, if it has been applied.
Result<std::optional<ApplyReply>> read_pack_cleanup_receipt(const ShardView& at,
                                                            const pb::EffectsBatch& batch);
Result<> record_pack_cleanup_receipt(const ShardView& at, const pb::EffectsBatch& batch,
                                     ApplyReply reply);

}  // namespace kelbrant::graph
