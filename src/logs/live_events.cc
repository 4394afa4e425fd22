#include "logs/live_events.h"

#include <optional>

namespace kelbrant::logs {

struct LiveEvents::Entry {
  Follower follower;
  std::optional<std::stop_callback<std::function<void()>>> on_end;
};

void LiveEvents::follow(Follower follower, std::stop_token until) {
  const auto entry = std::make_shared<Entry>(std::move(follower), std::nullopt);
  {
    const MutexLock lock(list_->mutex);
    auto entries = std::make_shared<Entries>(*list_->entries);
    entries->push_back(entry);
    list_->entries = std::move(entries);
  }
  // This may end the follower at once.
  entry->on_end.emplace(std::move(until), [list = std::weak_ptr(list_), ended = entry.get()] {
    if (const auto followers = list.lock()) followers->remove(ended);
  });
}

void LiveEvents::List::remove(const Entry* entry) {
  // Outlives the lock: with the last pointer, an entry and all that it holds goes.
  std::shared_ptr<const Entries> before;
  const MutexLock lock(mutex);
  auto others = std::make_shared<Entries>(*entries);
  std::erase_if(*others, [&](const auto& other) { return other.get() == entry; });
  before = std::exchange(entries, std::move(others));
}

void LiveEvents::publish(const pb::DebugEvent& event) const {
  std::shared_ptr<const Entries> entries;
  {
    const MutexLock lock(list_->mutex);
    entries = list_->entries;
  }
  for (const auto& entry : *entries) entry->follower(event);
}

}  // namespace kelbrant::logs
