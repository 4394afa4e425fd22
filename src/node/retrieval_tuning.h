// Lets people change how searches work while the node runs: hands the settings "retrieval.*" to the
// node's engines, anew each second.

#pragma once

#include <memory>
#include <vector>

#include "base/mutex.h"
#include "base/thread.h"
#include "exec/engine.h"
#include "settings/resolver.h"

namespace kelbrant::node {

exec::RetrievalTuning resolve_tuning(const settings::Resolver& settings);

// Watches as long as it lives.
class RetrievalTuningWatcher {
 public:
  RetrievalTuningWatcher(std::shared_ptr<const settings::Resolver> settings,
                         std::vector<std::shared_ptr<exec::Engine>> engines);
  ~RetrievalTuningWatcher();

 private:
  void watch() EXCLUDES(mutex_);

  const std::shared_ptr<const settings::Resolver> settings_;
  const std::vector<std::shared_ptr<exec::Engine>> engines_;

  Mutex mutex_;
  CondVar ending_;
  bool is_ending_ GUARDED_BY(mutex_) = false;
  Thread thread_;
};

}  // namespace kelbrant::node
