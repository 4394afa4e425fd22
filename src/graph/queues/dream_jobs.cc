#include "graph/queues/dream_jobs.h"

#include <set>

#include "base/function_ref.h"
#include "graph/queues/lease.h"
#include "graph/rows.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

Result<> each_row(const ShardView& at,
                  FunctionRef<Result<>(const Uuid16& job, ByteView row)> visit) {
  const size_t coefficients_key_size = keys::dream_coeffs_key(at.shard, {}).size();
  return storage::scan_prefix(at.txn, at.store[Cf::kDreamJobs], keys::dream_jobs_prefix(at.shard),
                              [&](ByteView key, ByteView row) -> Result<> {
                                if (key.size() == coefficients_key_size) return {};
                                const std::optional<Uuid16> job = keys::uuid_from_key(key);
                                if (!job)
                                  return fail(malformed("dream_jobs key has an unexpected length"));
                                return visit(*job, row);
                              });
}

}  // namespace

Result<std::optional<pb::DreamJob>> get_dream_job(const Store& store, uint32_t shard,
                                                  const Uuid16& job) {
  rivize::Txn txn = store.begin();
  return get_record<pb::DreamJob>(txn, store[Cf::kDreamJobs], keys::dream_job_key(shard, job));
}

Result<std::vector<std::pair<Uuid16, pb::DreamJob>>> scan_dream_jobs(const Store& store,
                                                                     uint32_t shard) {
  std::vector<std::pair<Uuid16, pb::DreamJob>> jobs;
  rivize::Txn txn = store.begin();
  TRY(each_row({txn, store, shard}, [&](const Uuid16& uuid, ByteView row) -> Result<> {
    jobs.emplace_back(uuid, TRY(wire::decode<pb::DreamJob>(row)));
    return {};
  }));
  return jobs;
}

Result<std::vector<RunnableDreamJob>> UnfinishedDreamJobs::find_runnable(int64_t now_us) {
  TRY(catch_up());
  std::vector<RunnableDreamJob> runnable;
  for (const auto& [uuid, job] : jobs_) {
    if (is_held_until(job.held_until_us, now_us)) continue;
    runnable.push_back({uuid, job.op, job.group_id});
  }
  return runnable;
}

Result<> UnfinishedDreamJobs::catch_up() {
  rivize::Txn txn = store_.begin();
  const std::optional<rivize::Moment> since = std::exchange(as_of_, std::nullopt);
  std::set<Uuid16> touched;
  const auto touch = [&](ByteView key) {
    if (!key.starts_with(keys::dream_jobs_prefix(shard_).view())) return;
    if (const std::optional<Uuid16> job = keys::uuid_from_key(key)) touched.insert(*job);
  };
  if (since && txn.keys_written_since(store_[Cf::kDreamJobs], *since, touch)) {
    for (const Uuid16& job : touched) {
      const auto row = TRY(txn.find(store_[Cf::kDreamJobs], keys::dream_job_key(shard_, job)));
      jobs_.erase(job);
      if (row) TRY(note(job, *row));
    }
  } else {
    jobs_.clear();
    TRY(each_row({txn, store_, shard_},
                 [&](const Uuid16& job, ByteView row) { return note(job, row); }));
  }
  as_of_ = txn.moment();
  return {};
}

// Caches the job unless it is finished, as most are, or in a state that only a newer version knows.
Result<> UnfinishedDreamJobs::note(const Uuid16& uuid, ByteView row) {
  const auto state = TRY(wire::decode<pb::DreamJobStateProjection>(row)).state;
  if (state < pb::DreamState::kPending || state > pb::DreamState::kBudgetWait) return {};
  const auto job = TRY(wire::decode<pb::DreamJob>(row));
  const std::string* const group_id = job.scope ? job.scope->target.group_id() : nullptr;
  jobs_[uuid] = {job.lease ? job.lease->expires_at_us : 0, job.op, group_id ? *group_id : ""};
  return {};
}

}  // namespace kelbrant::graph
