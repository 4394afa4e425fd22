// Serves the browser console and the metrics of a node, on an address of its own: the console's
// files, its page for every other path, and GET /metrics. It starts before the stores are opened,
// and does not depend on the node's port.

#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/threads/mutex.h"
#include "edge/page_server.h"
#include "node/console_assets.h"

namespace kelbrant::node {

class ConsoleServer {
 public:
  // The console calls the node at the port of its URL, unless its user names another.
  static Result<std::shared_ptr<ConsoleServer>> start(std::string_view address, Assets assets,
                                                      std::string_view node_url);

  // Sets what GET /metrics answers from now on, in the Prometheus text format. `page` is called for
  // each request, on several threads.
  void serve_metrics(std::function<std::string()> page);

 private:
  ConsoleServer(edge::Listener listener, Assets assets, std::string page);

  edge::Page answer(const edge::RequestHead& request);
  edge::Page metrics();

  const Assets assets_;
  const std::string page_;  // empty if the console is missing
  Mutex mutex_;
  std::shared_ptr<const std::function<std::string()>> metrics_ GUARDED_BY(mutex_);
  edge::PageServer server_;  // stops first
};

}  // namespace kelbrant::node
