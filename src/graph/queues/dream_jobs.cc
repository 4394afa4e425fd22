#include "graph/queues/dream_jobs.h"

#include <set>

#include "graph/rows.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

template <typename Record>
Result<> each_row(rivize::Txn& txn, const Store& store, uint32_t shard, auto visit) {
  const size_t coefficients_key_size = keys::dream_coeffs_key(shard, {}).size();
  return storage::scan_prefix(
      txn, store[Cf::kDreamJobs], keys::dream_jobs_prefix(shard),
      [&](ByteView key, ByteView row) -> Result<> {
        if (key.size() == coefficients_key_size) return {};
        const std::optional<Uuid16> job = keys::uuid_from_key(key);
        if (!job) return fail(GraphError::malformed("dream_jobs key has an unexpected length"));
        visit(*job, TRY(wire::decode<Record>(row)));
        return {};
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
  TRY(each_row<pb::DreamJob>(txn, store, shard, [&](const Uuid16& uuid, pb::DreamJob job) {
    jobs.emplace_back(uuid, std::move(job));
  }));
  return jobs;
}

Result<std::vector<Uuid16>> UnfinishedDreamJobs::find_runnable(int64_t now_us) {
  TRY(catch_up());
  std::vector<Uuid16> jobs;
  for (const auto& [job, held_until_us] : held_until_us_) {
    if (held_until_us <= now_us) jobs.push_back(job);
  }
  return jobs;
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
      held_until_us_.erase(job);
      if (row) note(job, TRY(wire::decode<pb::DreamJobStateProjection>(*row)));
    }
  } else {
    held_until_us_.clear();
    TRY(each_row<pb::DreamJobStateProjection>(
        txn, store_, shard_, [&](const Uuid16& job, const auto& row) { note(job, row); }));
  }
  as_of_ = txn.moment();
  return {};
}

// A state that this version does not know is left to one that does.
void UnfinishedDreamJobs::note(const Uuid16& job, const pb::DreamJobStateProjection& row) {
  if (row.state < pb::DreamState::kPending || row.state > pb::DreamState::kBudgetWait) return;
  held_until_us_[job] = row.lease ? row.lease->expires_at_us : 0;
}

}  // namespace kelbrant::graph
