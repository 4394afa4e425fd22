#include "pack/installed/remover.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/log.h"
#include "base/text/text.h"
#include "exec/wipe.h"
#include "graph/apply/packs/records.h"
#include "pack/format/identity.h"
#include "pack/install/content_shard.h"

namespace kelbrant::pack {
namespace {

using Code = pb::PackErrorCode;
using State = pb::PackState;

// The last batch of a removal. It is the same whenever it is made, so that it is applied once.
pb::EffectsBatch cleanup_batch(const pb::InstalledPack& pack) {
  return {.request_id = Bytes(as_view(cleanup_request_id(pack.pack_cid))),
          .created_at_us = pack.installed_at_us,
          .effects = {pb::Effect::wipe_data({.category = pb::WipeCategory::kGraph,
                                             .group_id = installed_group_id(pack.pack_cid),
                                             .pack_scope_id = pack.pack_scope_id})}};
}

}  // namespace

InstallResult<> PackRemover::require_unmounted(ByteView cid) const {
  constexpr size_t kMostNamed = 10;
  std::vector<std::string> groups = TRY(catalog_.groups_with_mount(cid));
  if (groups.empty()) return {};
  // The caller may not know of them, so only the operator learns their names.
  const size_t count = groups.size();
  groups.resize(std::min(count, kMostNamed));
  for (std::string& group : groups) group = quoted_text(group);
  log_line("{} is not removed: {} groups have mounted it, such as {}", installed_group_id(cid),
           count, fmt::join(groups, ", "));
  return fail(Code::kMounted);
}

InstallResult<pb::InstalledPack> PackRemover::remove(ByteView cid) const {
  auto pack = TRY(catalog_.read_descriptor(cid));
  if (!pack) return fail(Code::kNotReady);
  if (pack->state == State::kTombstoned) return std::move(*pack);
  if (pack->state != State::kReady && pack->state != State::kFailed &&
      pack->state != State::kDeleting) {
    return fail(Code::kNotReady);
  }
  TRY(require_unmounted(cid));
  // Redirect to the shard's leader before anything is changed.
  TRY(coordinator_->route_exact_shard(pack->content_shard));
  if (pack->state != State::kDeleting && !TRY(catalog_.claim_deletion(*pack))) {
    TRY(require_unmounted(cid));
    return fail(Code::kInstallIncomplete);
  }
  TRY(require_unmounted(cid));
  return wipe(std::move(*pack));
}

InstallResult<> PackRemover::cleanup(const pb::InstalledPack& pack) const {
  TRY(coordinator_->route_exact_shard(pack.content_shard));
  if (pack.state != State::kDeleting && !TRY(catalog_.claim_deletion(pack))) return {};
  TRY(wipe(pack));
  return {};
}

InstallResult<pb::InstalledPack> PackRemover::wipe(pb::InstalledPack pack) const {
  const uint32_t shard = pack.content_shard;
  const auto engine = TRY(coordinator_->route_exact_shard(shard));
  const auto wiped = [&]() -> kelbrant::Result<> {
    TRY(exec::wipe_pack(*engine, pack.pack_scope_id));
    TRY(engine->commit(exec::CommitMode::kPackCleanup, cleanup_batch(pack)));
    return {};
  }();
  if (!wiped) return fail(map_graph_proposal_error(*coordinator_, shard, wiped.error()));

  const storage::Store& store = engine->store();
  const auto counts = graph::read_pack_scope_counts(store, shard, pack.pack_scope_id);
  const auto is_empty = graph::pack_scope_inventory_is_empty(store, shard, pack.pack_scope_id);
  if (!counts || *counts != graph::PackScopeCounts() || !is_empty || !*is_empty) {
    return fail(Code::kInstallIncomplete);
  }

  pack.state = State::kTombstoned;
  pack.error_code.clear();
  TRY(catalog_.put(pack));
  return pack;
}

}  // namespace kelbrant::pack
