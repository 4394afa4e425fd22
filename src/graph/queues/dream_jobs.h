// A shard's dream jobs, whatever their state. The rows are also the queue that workers take from.

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

Result<std::optional<pb::DreamJob>> get_dream_job(const Store& store, uint32_t shard,
                                                  const Uuid16& job);

// In the order of their uuids.
Result<std::vector<std::pair<Uuid16, pb::DreamJob>>> scan_dream_jobs(const Store& store,
                                                                     uint32_t shard);

struct RunnableDreamJob {
  Uuid16 uuid;
  pb::DreamOp op{};
  std::string group_id;  // empty for a job that is about none
};

// Caches the jobs of one shard that are neither done nor failed, for the worker that asks every
// second. Rows of finished jobs are kept, so a full scan would get slower and slower; each call
// reads only the rows written since the last one. Not thread-safe. The store must outlive it.
class UnfinishedDreamJobs {
 public:
  UnfinishedDreamJobs(const Store& store, uint32_t shard) : store_(store), shard_(shard) {}

  // The unfinished jobs without a valid lease, in the order of their uuids.
  Result<std::vector<RunnableDreamJob>> find_runnable(int64_t now_us);

 private:
  Result<> catch_up();
  Result<> note(const Uuid16& job, ByteView row);

  const Store& store_;
  const uint32_t shard_;
  struct Job {
    int64_t held_until_us = 0;
    pb::DreamOp op{};
    std::string group_id;
  };
  std::map<Uuid16, Job> jobs_;
  std::optional<rivize::Moment> as_of_;  // none while `jobs_` is incomplete
};

}  // namespace kelbrant::graph
