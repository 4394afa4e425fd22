#include "service/configuration/cluster_prompts.h"

#include <utility>
#include <vector>

#include <fmt/core.h>

#include "meta/llm_config.h"
#include "meta/newest_state.h"
#include "service/group_call.h"

namespace kelbrant::service {
namespace {

std::vector<inference::PromptOverride> overrides_from_row(const pb::PromptOverrides& row) {
  std::vector<inference::PromptOverride> overrides;
  for (const pb::PromptOverrideEntry& entry : row.entries) {
    if (entry.updated_at_us == 0) continue;  // dropped
    overrides.push_back({entry.role, entry.base_version, entry.source, entry.revision});
  }
  return overrides;
}

}  // namespace

edge::Result<pb::PromptOverrides> ClusterPrompts::refresh() {
  if (!meta_) return pb::PromptOverrides();
  const MutexLock lock(mutex_);
  rivize::Txn txn = meta_->store->begin();
  pb::PromptOverrides row = TRY(in_context("the prompt overrides cannot be read",
                                           meta::read_prompt_overrides(txn, *meta_->store)))
                                .value_or(pb::PromptOverrides());
  if (row.version != applied_) {
    registry_->apply_replicated(overrides_from_row(row));
    applied_ = row.version;
  }
  return row;
}

edge::Result<pb::PromptOverrides> ClusterPrompts::propose(const pb::MetaCommand& command) {
  if (!meta_) {
    return fail(edge::failed_precondition(
        "this node hosts no meta group; prompt overrides cannot be recorded here"));
  }
  const pb::MetaReply reply = TRY(meta::propose(*meta_, "propose failed", command));
  if (const pb::Conflict* const conflict = reply.reply.conflict()) {
    return fail(edge::aborted(fmt::format("stale base_config_version; the current version is {}",
                                          conflict->current_version)));
  }
  return refresh();
}

edge::Result<pb::PromptOverrides> ClusterPrompts::change(uint64_t base_version, MakeCommand make) {
  return meta::change_newest(meta_.get(), base_version, [&]() -> edge::Result<pb::PromptOverrides> {
    const pb::PromptOverrides stored = TRY(refresh());
    return propose(make(stored, base_version != 0 ? base_version : stored.version));
  });
}

}  // namespace kelbrant::service
