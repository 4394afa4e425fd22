// What the calls of one port share: the routes, the gate, the metrics and the threads for work that
// may block.

#pragma once

#include <atomic>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "edge/gate.h"
#include "edge/metrics.h"
#include "edge/routes.h"
#include "edge/runtime/event_loop.h"
#include "edge/runtime/worker_pool.h"

namespace kelbrant::edge {

class Dispatcher {
 public:
  struct Target {
    const Route* route;
    MethodMetrics* metrics = nullptr;  // null if the path has no row of its own yet
  };

  Dispatcher(Routes routes, std::shared_ptr<const Gate> gate, std::shared_ptr<RpcMetrics> metrics);

  // A path that is not served gets a route without a handler.
  Target find(std::string_view path) const;

  // Null if calls of this path pass freely.
  const Gate* gate_for(std::string_view path) const;

  void record(const Target& target, std::string_view path, std::chrono::nanoseconds elapsed) const;

  // A streaming handler has a thread for as long as its caller likes, so their number is limited:
  // some threads always remain for gates and unary calls.
  bool try_open_stream();
  void close_stream() { --streams_; }

  WorkerPool& workers() { return workers_; }
  void stop_workers() { workers_.stop(); }

 private:
  const Routes routes_;
  const Route unserved_{.kind = CallKind::kUnary};
  const std::shared_ptr<const Gate> gate_;
  const std::shared_ptr<RpcMetrics> metrics_;
  std::unordered_map<std::string_view, Target> targets_;
  std::atomic<size_t> streams_ = 0;
  WorkerPool workers_;
};

// Collects the jobs that one event of a loop gives rise to, and hands them over together.
class JobBatch final : public Actor {
 public:
  JobBatch(EventLoop& loop, WorkerPool& workers) : loop_(loop), workers_(workers) {}

  void add(std::shared_ptr<Job> job);
  void act() override;

 private:
  EventLoop& loop_;
  WorkerPool& workers_;
  std::vector<std::shared_ptr<Job>> jobs_;
};

}  // namespace kelbrant::edge
