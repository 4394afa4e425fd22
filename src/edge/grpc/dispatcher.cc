#include "edge/grpc/dispatcher.h"

#include <utility>

namespace kelbrant::edge {
namespace {

constexpr size_t kMaxStreamThreads = 8192;
constexpr size_t kMaxThreads = kMaxStreamThreads + 2048;

}  // namespace

Dispatcher::Dispatcher(Routes routes, std::shared_ptr<const Gate> gate,
                       std::shared_ptr<RpcMetrics> metrics)
    : routes_(std::move(routes)),
      gate_(std::move(gate)),
      metrics_(std::move(metrics)),
      workers_("kelbrant-call", kMaxThreads) {
  for (const auto& [path, route] : routes_.table()) {
    targets_[path] = {&route, metrics_ && is_recordable(path) ? &metrics_->served(path) : nullptr};
  }
}

Dispatcher::Target Dispatcher::find(std::string_view path) const {
  const auto found = targets_.find(path);
  return found == targets_.end() ? Target{&unserved_} : found->second;
}

const Gate* Dispatcher::gate_for(std::string_view path) const {
  return gate_ && gate_->guards(path) ? gate_.get() : nullptr;
}

void Dispatcher::record(const Target& target, std::string_view path,
                        std::chrono::nanoseconds elapsed) const {
  if (target.metrics != nullptr) {
    target.metrics->record(elapsed);
  } else if (metrics_) {
    metrics_->record(path, elapsed);
  }
}

bool Dispatcher::try_open_stream() {
  if (streams_++ < kMaxStreamThreads) return true;
  --streams_;
  return false;
}

void JobBatch::add(std::shared_ptr<Job> job) {
  if (jobs_.empty()) loop_.wake(shared_from_this());
  jobs_.push_back(std::move(job));
}

void JobBatch::act() {
  workers_.submit(jobs_);
  jobs_.clear();
}

}  // namespace kelbrant::edge
