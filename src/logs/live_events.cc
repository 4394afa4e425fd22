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
  // Runs the callback at once if the token has already been stopped.
  entry->on_end.emplace(std::move(until), [list = std::weak_ptr(list_), ended = entry.get()] {
    if (const auto followers = list.lock()) followers->remove(ended);
  });
}

void LiveEvents::List::remove(const Entry* entry) {
  // Released only after the lock, as this may destroy the entry and all that its follower holds.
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
