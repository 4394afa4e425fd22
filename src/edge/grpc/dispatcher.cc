#include "edge/grpc/dispatcher.h"

#include <algorithm>
#include <utility>

#include <sys/resource.h>

namespace kelbrant::edge {
namespace {

// The stores of the process need descriptors too, and must not fail for lack of one.
size_t half_of_the_descriptors() {
  rlimit limit{};
  return ::getrlimit(RLIMIT_NOFILE, &limit) == 0 ? limit.rlim_cur / 2 : 512;
}

// Idle connections may take as much memory as all that callers hold beside them.
size_t most_connections(const ServerOptions& options, const Ledger& callers) {
  if (options.max_connections > 0) return options.max_connections;
  const size_t each = (options.tls ? 2 : 1) * kIdleConnection;
  return std::min(half_of_the_descriptors(), callers.size() / each);
}

}  // namespace

Dispatcher::Dispatcher(Routes routes, const ServerOptions& options)
    : routes_(std::move(routes)),
      gate_(options.gate),
      is_open_(options.is_open),
      origins_(gate_ != nullptr, options.host_names),
      metrics_(options.metrics),
      stall_time_(options.timeouts.opening),
      ledgers_{options.memory ? options.memory : std::make_shared<Ledger>(1 << 30),
               std::make_shared<Ledger>(64 << 20), std::make_shared<Ledger>(64 << 20),
               std::make_shared<Ledger>(512 << 20), std::make_shared<Ledger>(256 << 20)},
      call_threads_(std::make_shared<Ledger>(options.threads.calls)),
      stream_threads_(std::make_shared<Ledger>(options.threads.streams)),
      peer_threads_(std::make_shared<Ledger>(options.threads.peers)),
      max_connections_(most_connections(options, *ledgers_.front())),
      workers_("kelbrant-call", options.threads.calls + options.threads.streams +
                                    options.threads.peers + kMostBegunAnew) {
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

void JobBatch::add(std::shared_ptr<Job> job) {
  if (jobs_.empty()) loop_.wake(shared_from_this());
  jobs_.push_back(std::move(job));
}

void JobBatch::act() { workers_.submit(std::exchange(jobs_, {})); }

}  // namespace kelbrant::edge
