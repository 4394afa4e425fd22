// Debug events as they happen, for those who follow them. Following costs no thread.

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

  // Gives each event from now on, until the token is stopped.
  void follow(Follower follower, std::stop_token until);

  void publish(const pb::DebugEvent& event) const;

 private:
  // The end of one follower does not wait for events that others are just given, and the other way
  // round. So a list that has been handed out never changes.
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
