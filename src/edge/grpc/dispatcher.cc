#include "edge/grpc/dispatcher.h"

#include <utility>

namespace kelbrant::edge {

Dispatcher::Dispatcher(Routes routes, const ServerOptions& options)
    : routes_(std::move(routes)),
      gate_(options.gate),
      metrics_(options.metrics),
      limits_(options.threads),
      workers_("kelbrant-call",
               limits_.crowded_streams + limits_.crowded_calls + 2 * limits_.reserve) {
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

bool Dispatcher::try_open_stream(size_t held) {
  const size_t limit = limits_.crowded_streams + (held < limits_.share ? limits_.reserve : 0);
  if (streams_++ < limit) return true;
  --streams_;
  return false;
}

void JobBatch::add(std::shared_ptr<Job> job) {
  if (jobs_.empty()) loop_.wake(shared_from_this());
  jobs_.push_back(std::move(job));
}

void JobBatch::act() { workers_.submit(std::exchange(jobs_, {})); }

}  // namespace kelbrant::edge
