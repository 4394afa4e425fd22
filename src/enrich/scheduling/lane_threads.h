// The threads that enrich a shard's turns. Each takes the next unit of work as soon as it is free,
// whatever the others do and however long they take.

#pragma once

#include <cstddef>
#include <functional>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "enrich/scheduling/alarm.h"
#include "enrich/scheduling/schedule.h"
#include "enrich/transitions.h"

namespace kelbrant::enrich {

// Who takes turns with others: a group, or all documents together. Each document has a group of its
// own, and somebody may upload thousands.
inline std::string_view party_of(const Episode& episode) {
  const pb::EnrichCheckpoint& checkpoint = episode.second;
  return checkpoint.filter_snapshot.empty() ? std::string_view(checkpoint.group_id) : "documents:";
}

// Episodes of one group, each of a different session.
struct LaneWork {
  std::vector<Episode> episodes;  // at least one
  std::optional<FlushReason> flush = {};

  const std::string& group_id() const { return episodes.front().second.group_id; }
  std::string_view party() const { return party_of(episodes.front()); }
};

class LaneThreads {
 public:
  using Run = std::function<void(LaneWork& work)>;

  // An eighth of the threads is reserved for parties that have no work running, so that long texts
  // of one group cannot take them all. `alarm` rings after each unit of work.
  LaneThreads(size_t count, Run run, Alarm& alarm)
      : count_(count), run_(std::move(run)), alarm_(alarm) {}

  // Waits for the work that is running.
  ~LaneThreads();
  LaneThreads(const LaneThreads&) = delete;
  LaneThreads& operator=(const LaneThreads&) = delete;

  struct Session {
    std::string party;
    std::string group_id;
    Bytes uuid;
    pb::EnrichState state{};  // when its work was begun
  };
  struct Progress {
    std::vector<Session> at_work;
    // The parties that have got a thread since the last recall, in order.
    std::vector<std::string> begun;
  };

  // Takes back the work that no thread has begun.
  Progress recall() EXCLUDES(mutex_);

  // Replaces the waiting work, which is begun in this order. One caller at a time.
  void hand_out(std::list<LaneWork> works) EXCLUDES(mutex_);

  // For `Run`: moves the episodes `apart` out of the work, each to a thread of its own.
  void split(LaneWork& work, const std::unordered_set<Uuid16>& apart) EXCLUDES(mutex_);

 private:
  void serve() EXCLUDES(mutex_);
  std::list<LaneWork>::iterator next_work() REQUIRES(mutex_);

  const size_t count_;
  const Run run_;
  Alarm& alarm_;

  Mutex mutex_;
  CondVar changed_;
  std::list<LaneWork> waiting_ GUARDED_BY(mutex_);
  std::list<LaneWork> at_work_ GUARDED_BY(mutex_);
  std::vector<std::string> begun_ GUARDED_BY(mutex_);
  bool stops_ GUARDED_BY(mutex_) = false;

  std::vector<Thread> threads_;  // started when there is something for them
};

}  // namespace kelbrant::enrich
