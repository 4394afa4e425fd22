// Fetches the weights of local models in the background, one model after another, so that no
// download holds up a change of the configuration.

#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "inference/model/weights.h"

namespace kelbrant::service {

struct LocalModel {
  std::string id;
  std::string revision;  // empty for "main"

  auto operator<=>(const LocalModel&) const = default;
};

struct LocalWeights {
  std::string folder;
  std::shared_ptr<const inference::LoadedModel> model;
};

class WeightsFetcher {
 public:
  // Null: this node has no local models.
  explicit WeightsFetcher(std::shared_ptr<inference::ModelWeights> weights);
  ~WeightsFetcher();

  // Loads the weights; nothing if the disk does not have them. The error says why they could not be
  // fetched or loaded.
  Result<std::optional<LocalWeights>, std::string> find(const LocalModel& model) const;

  // Fetches these from now on, and gives up on any others.
  void fetch(std::vector<LocalModel> missing);

  // Has models whose download has failed tried again.
  void forget_failures();

  // How many downloads have ended so far.
  uint64_t ended() const;

 private:
  void run() EXCLUDES(mutex_);
  const LocalModel* next() const REQUIRES(mutex_);

  const std::shared_ptr<inference::ModelWeights> weights_;

  mutable Mutex mutex_;
  CondVar changed_;
  std::vector<LocalModel> missing_ GUARDED_BY(mutex_);
  std::map<LocalModel, std::string> failures_ GUARDED_BY(mutex_);
  std::optional<LocalModel> current_ GUARDED_BY(mutex_);
  std::stop_source stop_current_ GUARDED_BY(mutex_);
  uint64_t ended_ GUARDED_BY(mutex_) = 0;
  bool is_ending_ GUARDED_BY(mutex_) = false;
  Thread thread_;
};

}  // namespace kelbrant::service
