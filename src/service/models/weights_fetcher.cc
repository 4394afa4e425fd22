#include "service/models/weights_fetcher.h"

#include <algorithm>
#include <utility>

namespace kelbrant::service {

WeightsFetcher::WeightsFetcher(std::shared_ptr<inference::ModelWeights> weights)
    : weights_(std::move(weights)) {
  if (weights_) thread_ = Thread("kelbrant-model-weights", [this] { run(); });
}

WeightsFetcher::~WeightsFetcher() {
  const MutexLock lock(mutex_);
  is_ending_ = true;
  stop_current_.request_stop();
  changed_.notify_all();
}

Result<std::optional<LocalWeights>, std::string> WeightsFetcher::find(
    const LocalModel& model) const {
  if (!weights_) return fail(std::string("this server cannot run local models"));
  if (auto folder = weights_->cached_snapshot(model.id, model.revision)) {
    auto loaded = TRY(weights_->load(*folder));
    return LocalWeights{std::move(*folder), std::move(loaded)};
  }
  const MutexLock lock(mutex_);
  const auto failure = failures_.find(model);
  if (failure != failures_.end()) return fail(failure->second);
  return std::nullopt;
}

void WeightsFetcher::fetch(std::vector<LocalModel> missing) {
  const MutexLock lock(mutex_);
  missing_ = std::move(missing);
  if (current_ && !std::ranges::count(missing_, *current_)) stop_current_.request_stop();
  changed_.notify_all();
}

void WeightsFetcher::forget_failures() {
  const MutexLock lock(mutex_);
  failures_.clear();
}

uint64_t WeightsFetcher::ended() const {
  const MutexLock lock(mutex_);
  return ended_;
}

const LocalModel* WeightsFetcher::next() const {
  const auto found = std::ranges::find_if(missing_, [&](const LocalModel& model) REQUIRES(mutex_) {
    return !failures_.contains(model);
  });
  return found == missing_.end() ? nullptr : &*found;
}

void WeightsFetcher::run() {
  while (true) {
    LocalModel model;
    std::stop_token stop;
    {
      const MutexLock lock(mutex_);
      while (!is_ending_ && next() == nullptr) changed_.wait(mutex_);
      if (is_ending_) return;
      model = *next();
      current_ = model;
      stop_current_ = std::stop_source();
      stop = stop_current_.get_token();
    }
    auto folder = weights_->download_model(model.id, model.revision, stop);
    const MutexLock lock(mutex_);
    current_.reset();
    if (folder) {
      std::erase(missing_, model);
    } else if (!stop.stop_requested()) {
      failures_[model] = std::move(folder).error();
    }
    ++ended_;
  }
}

}  // namespace kelbrant::service
