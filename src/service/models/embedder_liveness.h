// Whether this node can use the embedding model that is configured.

#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "base/threads/mutex.h"

namespace kelbrant::service {

struct EmbedderLiveness {
  enum class State : uint8_t {
    kNone,       // none is configured
    kResolving,  // the weights of a local one are being fetched
    kFailed,
    kReady,
  };

  State state = State::kNone;
  std::string model_id;
  std::string reason;  // of the failure
  uint32_t dim = 0;

  bool operator==(const EmbedderLiveness&) const = default;
};

// Written by the hydrator, read by the methods that report it.
class LivenessCell {
 public:
  void set(EmbedderLiveness liveness) {
    const MutexLock lock(mutex_);
    liveness_ = std::move(liveness);
  }
  EmbedderLiveness get() const {
    const MutexLock lock(mutex_);
    return liveness_;
  }

 private:
  mutable Mutex mutex_;
  EmbedderLiveness liveness_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::service
