#include "graph/adjacency.h"
#include "graph/apply/batch.h"
#include "graph/apply/checks.h"
#include "graph/apply/edges/mirrors.h"
#include "graph/apply/elements.h"
#include "graph/apply/new_names.h"

namespace kelbrant::graph {

Result<> apply_landed_mirror(ApplyContext& ctx, const pb::MirrorOut& mirror, uint64_t depth) {
  // Writers choose uuids, so a mirror can name an edge that this shard owns. It is then ignored.
  const auto is_own = [&](ByteView edge) -> Result<bool> {
    return owns_edge(ctx, TRY(checked_uuid(edge)));
  };
  const pb::Effect::Op& op = mirror.effect->op;
  if (const pb::EdgeRecord* edge = op.put_edge()) {
    if (TRY(is_own(edge->edge_uuid))) return {};
    pb::EdgeRecord landed = *edge;
    if (!mirror.etype_name.empty()) {
      landed.etype = TRY(intern_landed_etype(ctx, mirror.etype_name));
    }
    return put_edge(ctx, landed, EdgeSide::kLandedMirror);
  }
  if (const pb::DeleteEdge* edge = op.delete_edge()) {
    if (TRY(is_own(edge->edge_uuid))) return {};
  }
  return apply_op(ctx, *mirror.effect, depth + 1);
}

}  // namespace kelbrant::graph
