#include "graph/queues/dream_jobs.h"

#include "graph/rows.h"
#include "storage/scan.h"

namespace kelbrant::graph {

Result<std::optional<pb::DreamJob>> get_dream_job(const Store& store, uint32_t shard,
                                                  const Uuid16& job) {
  rivize::Txn txn = store.begin();
  return get_record<pb::DreamJob>(txn, store[Cf::kDreamJobs], keys::dream_job_key(shard, job));
}

Result<std::vector<std::pair<Uuid16, pb::DreamJob>>> scan_dream_jobs(const Store& store,
                                                                     uint32_t shard) {
  const size_t coefficients_key_size = keys::dream_coeffs_key(shard, {}).size();
  std::vector<std::pair<Uuid16, pb::DreamJob>> jobs;
  const auto list = [&](ByteView key, ByteView row) -> Result<> {
    if (key.size() == coefficients_key_size) return {};
    const std::optional<Uuid16> job = keys::uuid_from_key(key);
    if (!job) return fail(GraphError::malformed("dream_jobs key has an unexpected length"));
    jobs.emplace_back(*job, TRY(wire::decode<pb::DreamJob>(row)));
    return {};
  };
  rivize::Txn txn = store.begin();
  TRY(storage::scan_prefix(txn, store[Cf::kDreamJobs], keys::dream_jobs_prefix(shard), list));
  return jobs;
}

}  // namespace kelbrant::graph
