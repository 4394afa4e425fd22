// Handlers of effects that write or delete single rows outside the graph. The effect's message is
// stored as it is, whatever the row held before.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

Result<> put_challenge(ApplyContext& ctx, const pb::PutChallenge& effect);
Result<> purge_challenges(ApplyContext& ctx, const pb::PurgeChallenges& effect);
Result<> put_dream_coeffs(ApplyContext& ctx, const pb::PutDreamCoeffs& effect);
Result<> put_dream_job(ApplyContext& ctx, const pb::PutDreamJob& effect);
Result<> put_context_manifest(ApplyContext& ctx, const pb::PutContextManifest& effect);
Result<> put_p_trans_m(ApplyContext& ctx, const pb::PutPTransM& effect);
Result<> put_fusion_weights(ApplyContext& ctx, const pb::PutFusionWeights& effect);
Result<> put_trigger_sub(ApplyContext& ctx, const pb::PutTriggerSub& effect);
Result<> delete_trigger_sub(ApplyContext& ctx, const pb::DeleteTriggerSub& effect);
Result<> put_tree_ordinal(ApplyContext& ctx, const pb::PutTreeOrdinal& effect);
Result<> append_session_message(ApplyContext& ctx, const pb::AppendSessionMessage& effect);
Result<> put_unique_entity(ApplyContext& ctx, const pb::PutUniqueEntity& effect);

// Stores an episode's checkpoint, with its row in `enrich_pending`. This is a compare-and-set: if
// two writers race for an episode, the later one's `expect_state` is out of date, and its write is
// logged and dropped. The rest of its batch applies.
Result<> put_enrichment(ApplyContext& ctx, const pb::PutEnrichment& effect);

}  // namespace kelbrant::graph
