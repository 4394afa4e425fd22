// The thread that enriches what comes into one shard, for as long as this node leads it. Nothing
// calls it: it follows the shard's log, and sleeps while there is nothing to do.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <stop_token>
#include <string>

#include "base/debug_sink.h"
#include "base/threads/thread.h"
#include "enrich/memory_ops.h"
#include "enrich/scheduling/alarm.h"
#include "enrich/scheduling/pipeline_gate.h"
#include "enrich/scheduling/pool.h"
#include "enrich/scheduling/schedule.h"
#include "enrich/stages/reviews.h"
#include "enrich/stages/triggers.h"
#include "exec/engine.h"
#include "inference/prompts/registry.h"
#include "inference/role_registry.h"

namespace kelbrant::enrich {

struct DrainerCollaborators {
  std::string node_id;
  std::shared_ptr<exec::Engine> engine;
  std::shared_ptr<const inference::SharedRoleRegistry> roles;
  std::shared_ptr<const inference::PromptRegistry> prompts;
  // The collaborators below may be null.
  std::shared_ptr<const ReviewerRegistry> reviewers;
  std::shared_ptr<DebugSink> debug_sink;
  std::shared_ptr<TriggerCandidateSink> trigger_sink;
  std::shared_ptr<MemoryOpRegistry> memory_ops;
};

class EnrichmentDrainer {
 public:
  EnrichmentDrainer(DrainerCollaborators collaborators, EnrichSettings settings);

  // Cancels model calls. Work that was not committed is done again by the next leader.
  ~EnrichmentDrainer();

 private:
  void run();

  const std::shared_ptr<exec::Engine> engine_;
  // Shared with the shard's log, which can outlive the drainer.
  const std::shared_ptr<Alarm> alarm_;
  std::stop_source stop_;
  PipelineGate gate_;
  const std::shared_ptr<EnrichmentWorker> worker_;
  EnrichmentPool pool_;
  Thread thread_;
};

}  // namespace kelbrant::enrich
