// The threads that enrich a shard's turns. Each takes the next unit of work as soon as it is free,
// whatever the others do and however long they take.

#pragma once

#include <cstddef>
#include <functional>
#include <list>
#include <optional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "enrich/scheduling/alarm.h"
#include "enrich/scheduling/schedule.h"
#include "enrich/transitions.h"

namespace kelbrant::enrich {

// Episodes of one group, each of another session.
struct LaneWork {
  std::vector<Episode> episodes;  // at least one
  std::optional<FlushReason> flush = {};

  const std::string& group_id() const { return episodes.front().second.group_id; }
};

class LaneThreads {
 public:
  using Run = std::function<void(LaneWork& work)>;

  // The last eighth of the threads is for groups that have nothing at work: long texts of one group
  // must not take them all. `alarm` rings whenever work is done.
  LaneThreads(size_t count, Run run, Alarm& alarm)
      : count_(count), run_(std::move(run)), alarm_(alarm) {}

  // Waits for what is at work.
  ~LaneThreads();
  LaneThreads(const LaneThreads&) = delete;
  LaneThreads& operator=(const LaneThreads&) = delete;

  struct Session {
    std::string group_id;
    Bytes uuid;
    pb::EnrichState state{};  // from which it was begun
  };
  struct Progress {
    std::vector<Session> at_work;
    std::vector<std::string>
        begun;  // groups that have got a thread since the last recall, in order
  };

  // Takes back what no thread has begun.
  Progress recall() EXCLUDES(mutex_);

  // To be begun in this order. One caller at a time.
  void hand_out(std::list<LaneWork> works) EXCLUDES(mutex_);

  // For whoever runs the work: leaves each of these episodes to a thread of its own.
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
