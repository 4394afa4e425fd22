// Turns what is stored into knowledge, in the background: a thread for each shard.

#include <fmt/core.h>

#include "enrich/scheduling/drainer.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_enrichment(Node& node) {
  // A node with an unclear schedule must not come up with another one.
  const auto settings = enrich::EnrichSettings::from_environment();
  if (!settings) {
    return fail(StartError(fmt::format(
        "enrichment scheduler config is invalid: {}\n(KELBRANT_ENRICH_SCHEDULE=stream|batch; see "
        "`kelbrant config export` for every enrich.* setting and its default)",
        settings.error())));
  }
  for (const auto& engine : node.shards) {
    node.keep<enrich::EnrichmentDrainer>(
        enrich::DrainerCollaborators{
            .node_id = fmt::format("drainer-{}-s{}", node.config.listen, engine->shard()),
            .engine = engine,
            .roles = node.handles.require<inference::SharedRoleRegistry>(),
            .prompts = node.handles.require<inference::PromptRegistry>(),
            .reviewers = node.handles.require<enrich::ReviewerRegistry>(),
            .debug_sink = node.handles.find<DebugSink>(),
            .trigger_sink = node.handles.find<enrich::TriggerCandidateSink>(),
            .memory_ops = node.handles.require<enrich::MemoryOpRegistry>()},
        *settings);
  }
  return {};
}

}  // namespace

StepFile enrichment_step() { return {Step::kEnrichment, Runs::kInClusters, start_enrichment}; }

}  // namespace kelbrant::node
