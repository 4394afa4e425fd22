// A `TestHost` in a process of its own, to be killed and started again. It is told what to do
// through a second port, which has no part in what is tested.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/testing/child_process.h"
#include "edge/status.h"
#include "raft/types.h"
#include "wire/client/channel.h"

namespace kelbrant::raft {

struct HostProcessOptions {
  std::string tls =
      "off";  // or "auto", or the directory whose node.crt, node.key and ca.crt to use
  std::string voters = "1 2 3";
};

class HostProcess {
 public:
  // Waits until it serves. It knows no peers yet.
  HostProcess(NodeId node, std::string dir, const HostProcessOptions& options);

  // Where its peers reach it. A node that is started again has another address.
  const std::string& address() const { return address_; }
  void kill() { process_.kill(); }

  void set_peer(NodeId node, const std::string& address) const;

  // Proposes the text to the group, on whichever node leads it.
  edge::Result<> write(GroupId group, const std::string& text) const;

  bool leads(GroupId group) const;

  // The group's commands in the order of the log, and how many were ever applied. Nothing unless
  // this node has applied all that is committed.
  struct State {
    std::string commands;
    uint64_t counted = 0;

    bool operator==(const State&) const = default;
  };
  std::optional<State> state(GroupId group) const;

  // How many commands of 100 bytes this many threads get answered in a second. On the node that
  // leads the group.
  double writes_per_second(GroupId group, int writers) const;

  // Whether the group's log follows an image.
  bool has_compacted(GroupId group) const;

 private:
  edge::Result<std::string> ask(std::string_view what, uint32_t number,
                                const std::string& text = {}) const;

  ChildProcess process_;
  const std::string address_;
  const wire::Channel control_;
};

}  // namespace kelbrant::raft
