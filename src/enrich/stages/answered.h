// What models have answered lately, by what they were asked. A stage runs again when others have
// written what it should have asked about, and after a part of it has failed. Whatever it then asks
// in the same words is not paid for again.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/hash/blake3.h"
#include "base/recent_map.h"
#include "base/threads/mutex.h"
#include "graph/types.h"

namespace kelbrant::enrich {

// Holds the latest 4,000. Any thread may use it.
class Answered {
 public:
  // Nothing if this was not asked lately.
  std::optional<std::string> find(std::string_view question) {
    const MutexLock lock(mutex_);
    const std::string* const answer = answers_.find(key(question));
    return answer ? std::optional(*answer) : std::nullopt;
  }

  void add(std::string_view question, std::string answer) {
    constexpr size_t kMaxBytes = 16 << 10;  // more is rare, and would take all the memory
    if (answer.size() > kMaxBytes) return;
    const MutexLock lock(mutex_);
    answers_.put(key(question), std::move(answer));
  }

 private:
  static graph::Uuid16 key(std::string_view question) {
    return graph::Uuid16::from_digest(blake3(question));
  }

  Mutex mutex_;
  RecentMap<graph::Uuid16, std::string> answers_ GUARDED_BY(mutex_){4000};
};

}  // namespace kelbrant::enrich
