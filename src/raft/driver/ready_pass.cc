// One pass over the work in the library's `Ready`. The order matters: messages that acknowledge
// what is on this member's disk leave only once the write is durable.

#include <utility>

#include "raft/core/membership.h"
#include "raft/driver/driver.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

// Adds the time until the end of the scope to a sum.
class Stopwatch {
 public:
  explicit Stopwatch(steady_clock::duration& sum) : sum_(sum) {}
  ~Stopwatch() { sum_ += steady_clock::now() - start_; }

 private:
  steady_clock::duration& sum_;
  const Instant start_ = steady_clock::now();
};

}  // namespace

struct RaftDriver::PassTimes {
  steady_clock::duration send{};
  steady_clock::duration snapshot{};
  steady_clock::duration append{};
  steady_clock::duration hardstate{};
};

// Others count on this member as soon as it acknowledges the first entry.
Result<> RaftDriver::remember_founders(std::span<const core::Entry> news) {
  if (!remember_members_ || news.empty() || news[0].index > 1 || !news[0].is_change()) return {};
  TRY(remember_members_(core::next_conf(storage_->conf_state(), &news[0])));
  return {};
}

Result<> RaftDriver::ready_pass(std::optional<Lease> image) {
  const Instant start = steady_clock::now();
  const auto lease_start = LeaseClock::now();
  PassTimes times;
  core::Ready ready = TRY(node_.ready());
  lease_.sent_heartbeats(node_, lease_start.time_since_epoch().count());
  ++ready_passes_;
  persisted_entries_ += ready.entries.size();

  if (ready.snapshot) {
    Stopwatch stopwatch(times.snapshot);
    INVARIANT(image, "a snapshot is installed only once its image is staged");
    TRY(storage_->apply_snapshot(*ready.snapshot, ready.hard_state->doubt));
    if (remember_members_) TRY(remember_members_(ready.snapshot->meta.conf));
    pipeline_.restore(ready.snapshot->meta.index, std::move(*image));
    // The image may hold an older configuration than this member knows.
    apply_thread_.send(cmd::Advance{ready.snapshot->meta});
  }
  dispatch(std::move(ready.committed_entries));
  for (const core::ReadState& state : ready.read_states) reads_.set_index(state);
  resolve_reads();

  send(ready.early_messages, times);
  if (ready.must_sync) {
    Stopwatch stopwatch(ready.entries.empty() ? times.hardstate : times.append);
    TRY(remember_founders(ready.entries));
    TRY(storage_->append_and_hardstate(ready.entries, *ready.hard_state));
  }
  if (node_.role() == core::Role::kLeader && !ready.entries.empty()) {
    pacer_.wrote(ready.entries.front().index, node_.committed(), start, steady_clock::now());
  }
  if (ready.soft_state) member_.log(": {}", describe_role());
  send(ready.late_messages, times);

  const auto written = LeaseClock::now();
  core::LightReady light = TRY(node_.advance_append());
  lease_.sent_heartbeats(node_, written.time_since_epoch().count());
  dispatch(std::move(light.committed_entries));
  send(light.messages, times);

  if (const auto total = steady_clock::now() - start; total >= 500ms) {
    member_.log(
        " SLOW on_ready pass: total={}ms send={}ms snapshot={}ms append={}ms hardstate={}ms (apply "
        "is async and not in this pass; backlog={} batches, dispatched={} confirmed={})",
        total / 1ms, times.send / 1ms, times.snapshot / 1ms, times.append / 1ms,
        times.hardstate / 1ms, pipeline_.backlog(), pipeline_.dispatched(), node_.applied());
  }
  return {};
}

void RaftDriver::send(std::vector<core::Message>& messages, PassTimes& times) {
  if (messages.empty()) return;
  Stopwatch stopwatch(times.send);
  for (core::Message& message : messages) sink_->send(std::move(message));
}

}  // namespace kelbrant::raft
