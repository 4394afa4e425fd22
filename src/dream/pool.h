// The thread that works on the dream jobs of one shard, for as long as this node leads it.

#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <stop_token>

#include "base/threads/periodic_thread.h"
#include "dream/worker.h"
#include "graph/queues/dream_jobs.h"

namespace kelbrant::dream {

// For one thread.
class DreamPool {
 public:
  explicit DreamPool(DreamCollaborators collaborators);

  // Takes each job one step further that nobody holds. Returns how many have moved. An error leaves
  // the others to the next call.
  Result<size_t> poll_once();

 private:
  const std::shared_ptr<exec::Engine> engine_;
  const std::shared_ptr<const inference::SharedRoleRegistry> roles_;
  const std::shared_ptr<const inference::ReplicatedConfigVersion> model_config_;
  const Clock& clock_;
  DreamWorker worker_;
  graph::UnfinishedDreamJobs jobs_;
};

class DreamPoolThread {
 public:
  explicit DreamPoolThread(DreamCollaborators collaborators);

  // Breaks off model calls. What was not committed is done again by whoever leads next.
  ~DreamPoolThread() { stop_.request_stop(); }

 private:
  std::stop_source stop_;
  std::optional<PeriodicThread> thread_;
};

}  // namespace kelbrant::dream
