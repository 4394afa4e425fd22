// Caches the embeddings of the subjects that clients have subscribed to, so that a thousand agents
// that wait for the same one cost a single call of the embedder.

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "base/hash/blake3.h"
#include "base/recent_map.h"
#include "base/threads/mutex.h"
#include "graph/types.h"

namespace kelbrant::dream {

// Holds the latest 10,000, all by one embedder: `embedder` is any number that changes with it. Any
// thread may use it.
class TriggerEmbedCache {
 public:
  using Embedding = std::shared_ptr<const std::vector<float>>;

  // Null if it is not here.
  Embedding cached(std::string_view context_text, uint64_t embedder) {
    const MutexLock lock(mutex_);
    forget_others(embedder);
    const Embedding* const found = embeddings_.find(key(context_text));
    return found ? *found : nullptr;
  }

  // Returns the one that is here already, if there is one.
  Embedding insert(std::string_view context_text, uint64_t embedder, std::vector<float> embedding) {
    const MutexLock lock(mutex_);
    forget_others(embedder);
    if (const Embedding* const earlier = embeddings_.find(key(context_text))) return *earlier;
    auto shared = std::make_shared<const std::vector<float>>(std::move(embedding));
    embeddings_.put(key(context_text), shared);
    return shared;
  }

 private:
  static graph::Uuid16 key(std::string_view text) {
    return graph::Uuid16::from_digest(blake3(text));
  }

  void forget_others(uint64_t embedder) REQUIRES(mutex_) {
    if (embedder_ != embedder) embeddings_.clear();
    embedder_ = embedder;
  }

  Mutex mutex_;
  RecentMap<graph::Uuid16, Embedding> embeddings_ GUARDED_BY(mutex_){10'000};
  uint64_t embedder_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kelbrant::dream
