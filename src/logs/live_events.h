// Publishes debug events to live followers, without a thread for each.

#pragma once

#include <functional>
#include <memory>
#include <stop_token>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "wire/pb/debug_log.h"

namespace kelbrant::logs {

// Any thread may use it.
class LiveEvents {
 public:
  // Runs on whatever thread reports the event, so it must not wait.
  using Follower = std::function<void(const pb::DebugEvent& event)>;

  // Calls the follower with each event from now on, until the token is stopped.
  void follow(Follower follower, std::stop_token until);

  void publish(const pb::DebugEvent& event) const;

 private:
  // Copy-on-write: events are delivered without the lock, so a published list never changes.
  struct Entry;
  using Entries = std::vector<std::shared_ptr<const Entry>>;
  struct List {
    void remove(const Entry* entry) EXCLUDES(mutex);

    Mutex mutex;
    std::shared_ptr<const Entries> entries GUARDED_BY(mutex) = std::make_shared<const Entries>();
  };

  const std::shared_ptr<List> list_ = std::make_shared<List>();
};

}  // namespace kelbrant::logs
