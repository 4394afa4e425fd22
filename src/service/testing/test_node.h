// The services as a client meets them: over a real port, on a real engine in a directory.

#pragma once

#include <map>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/testing/test.h"
#include "edge/testing/test_port.h"
#include "exec/engine.h"
#include "service/methods.h"
#include "wire/client/channel.h"
#include "wire/pb/memory.h"
#include "wire/pb/query.h"

namespace kelbrant::service {

// Whose right a call carries: that to read or to write one group. By default there is no gate.
// Another gate among the collaborators wants its own header.
struct Caller {
  static Caller reader(std::string group) { return {{"test-reads", std::move(group)}}; }
  static Caller writer(std::string group) { return {{"test-writes", std::move(group)}}; }

  std::pair<std::string, std::string> header;
};

class TestNode {
 public:
  // Opens the directory, or goes on with what it holds. Any failure ends the test program.
  explicit TestNode(const std::string& dir, Collaborators collaborators = {});

  const std::string& address() const { return port_->address(); }
  exec::Engine& engine() const { return *engine_; }
  const wire::Channel& channel() const { return channel_; }

  template <typename Request, typename Reply>
  wire::CallResult<Reply> call(wire::Method<Request, Reply, wire::Streaming::kNone> method,
                               const std::type_identity_t<Request>& request,
                               const Caller& caller = {}) const {
    wire::CallOptions options;
    if (!caller.header.first.empty()) options.metadata.push_back(caller.header);
    return channel_.call(method, request, options);
  }

  // The first column of a script's rows, as debug texts. All its parameters are texts.
  wire::CallResult<std::vector<std::string>> cypher(
      std::string script, const std::map<std::string, std::string>& params = {},
      const Caller& caller = {}) const;

 private:
  std::shared_ptr<exec::Engine> engine_;
  std::unique_ptr<edge::TestPort> port_;
  wire::Channel channel_;
};

class NodeTest : public testing::Test {
 protected:
  TempDir dir;
  TestNode node{dir.path()};
};

}  // namespace kelbrant::service
