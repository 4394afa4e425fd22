#include "graph/apply/attributes.h"
#include "graph/apply/batch.h"
#include "graph/apply/checks.h"
#include "graph/apply/edges/mirrors.h"
#include "graph/apply/elements.h"
#include "graph/apply/merge.h"
#include "graph/apply/packs/artifact.h"
#include "graph/apply/packs/cleanup.h"
#include "graph/apply/packs/fork_markers.h"
#include "graph/apply/row_effects.h"
#include "graph/apply/vectors.h"
#include "graph/apply/wipe_rows.h"
#include "graph/dedup.h"

namespace kelbrant::graph {
namespace {

Result<> apply_mirror(ApplyContext& ctx, const pb::MirrorOut& mirror, uint64_t depth) {
  TRY(check_mirror(mirror, depth));
  if (mirror.target_shard == ctx.shard) return apply_landed_mirror(ctx, mirror, depth);
  TRY(check_mirrored(ctx, *mirror.effect, depth + 1));
  return mirror_out(ctx, mirror);
}

}  // namespace

Result<> apply_op(ApplyContext& ctx, const pb::Effect& effect, uint64_t depth) {
  const auto& op = effect.op;
  switch (op.arm()) {
    using Op = pb::Effect::Op;
    case Op::kNone:
      return fail(empty_effect());
    case Op::kPutNode:
      return put_node(ctx, *op.put_node());
    case Op::kDeleteNode:
      return delete_node(ctx, *op.delete_node());
    case Op::kPutEdge:
      return put_edge(ctx, *op.put_edge(), EdgeSide::kOwn);
    case Op::kDeleteEdge:
      return delete_edge(ctx, *op.delete_edge());
    case Op::kSetVector:
      return set_vector(ctx, *op.set_vector());
    case Op::kMirror:
      return apply_mirror(ctx, *op.mirror(), depth);
    case Op::kPurgeDedup:
      return dedup::purge(ctx, op.purge_dedup()->request_ids);
    case Op::kDeleteVector:
      return delete_vector(ctx, *op.delete_vector());
    case Op::kPutEnrichment:
      return put_enrichment(ctx, *op.put_enrichment());
    case Op::kAppendSessionMessage:
      return append_session_message(ctx, *op.append_session_message());
    case Op::kPutUniqueEntity:
      return put_unique_entity(ctx, *op.put_unique_entity());
    case Op::kTrimOutbox:
      return trim_outbox(ctx, op.trim_outbox()->upto_seq);
    case Op::kPutChallenge:
      return put_challenge(ctx, *op.put_challenge());
    case Op::kPurgeChallenges:
      return purge_challenges(ctx, *op.purge_challenges());
    case Op::kPutDreamCoeffs:
      return put_dream_coeffs(ctx, *op.put_dream_coeffs());
    case Op::kDegradeElement:
      return degrade_element(ctx, *op.degrade_element());
    case Op::kPutDreamJob:
      return put_dream_job(ctx, *op.put_dream_job());
    case Op::kPutContextManifest:
      return put_context_manifest(ctx, *op.put_context_manifest());
    case Op::kPutPTransM:
      return put_p_trans_m(ctx, *op.put_p_trans_m());
    case Op::kPutHebbianWeight:
      return put_hebbian_weight(ctx, *op.put_hebbian_weight());
    case Op::kPutFusionWeights:
      return put_fusion_weights(ctx, *op.put_fusion_weights());
    case Op::kPutTriggerSub:
      return put_trigger_sub(ctx, *op.put_trigger_sub());
    case Op::kDeleteTriggerSub:
      return delete_trigger_sub(ctx, *op.delete_trigger_sub());
    case Op::kPutTreeOrdinal:
      return put_tree_ordinal(ctx, *op.put_tree_ordinal());
    // Too much for one batch: whoever is asked for a wipe makes many small ones of it.
    case Op::kWipeGroup:
      return fail(invalid_batch("a wipe goes row by row"));
    case Op::kWipeData:
      TRY(require(ctx.write_origin == pb::WriteOrigin::kPackCleanup, "a wipe goes row by row"));
      return finish_pack_cleanup(ctx, *op.wipe_data());
    case Op::kPutPackForkMarker:
      return put_pack_fork_marker(ctx, *op.put_pack_fork_marker());
    case Op::kPutPackArtifactChunk:
      return put_pack_artifact_chunk(ctx, *op.put_pack_artifact_chunk());
    case Op::kMergeEntities:
      return merge_entities(ctx, *op.merge_entities());
    case Op::kWipeRows:
      return wipe_rows(ctx, *op.wipe_rows());
  }
  return fail(empty_effect());
}

}  // namespace kelbrant::graph
