#include "raft/testing/memory_network.h"

#include <utility>

#include "base/testing/test.h"
#include "raft/codec.h"

namespace kelbrant::raft {

class MemoryNetwork::Link final : public MessageSink, public SnapshotFetcher {
 public:
  Link(MemoryNetwork& network, NodeId node, Endpoint own)
      : network_(network), node_(node), own_(std::move(own)) {}

  void send(core::Message message) override {
    std::optional<Endpoint> peer;
    Filter filter;
    {
      MutexLock lock(network_.mutex_);
      peer = network_.route(node_, message.to);
      filter = network_.filter_;
    }
    if (!peer) return own_.inbox.post(msg::Unreachable{message.to});
    if (!filter || filter(message)) peer->inbox.step(must(decode<core::Message>(encode(message))));
  }

  Outcome<> fetch(const SnapshotDescriptor& image, NodeId serving_node, std::stop_token) override {
    std::optional<Endpoint> server;
    ImageHook hook;
    {
      MutexLock lock(network_.mutex_);
      server = network_.route(node_, serving_node);
      hook = network_.image_hook_;
    }
    if (!server) return fail(Failure{fmt::format("node {} is out of reach", serving_node)});

    Bytes content;
    TRY(in_context("serve", server->snapshots->read_into(image.snapshot_id, [&](ByteView piece) {
      content += piece;
      return IoResult<>();
    })));
    if (hook) TRY(hook(serving_node, content));

    auto writer = TRY(in_context("stage", FetchWriter::create(*own_.snapshots, image.snapshot_id)));
    TRY(in_context("write", writer.append(content)));
    TRY(in_context("finish", writer.finish()));
    return {};
  }

 private:
  MemoryNetwork& network_;
  const NodeId node_;
  const Endpoint own_;
};

void MemoryNetwork::connect(GroupParts& parts) {
  const Endpoint endpoint{parts.mailbox.inbox(), parts.snapshots};
  const auto link = std::make_shared<Link>(*this, parts.node, endpoint);
  parts.sink = link;
  parts.fetcher = link;
  MutexLock lock(mutex_);
  endpoints_.insert_or_assign(parts.node, endpoint);
}

void MemoryNetwork::disconnect(NodeId node) {
  MutexLock lock(mutex_);
  endpoints_.erase(node);
}

void MemoryNetwork::isolate(NodeId node) {
  MutexLock lock(mutex_);
  isolated_.insert(node);
}

void MemoryNetwork::heal() {
  MutexLock lock(mutex_);
  isolated_.clear();
}

void MemoryNetwork::set_filter(Filter filter) {
  MutexLock lock(mutex_);
  filter_ = std::move(filter);
}

void MemoryNetwork::set_image_hook(ImageHook hook) {
  MutexLock lock(mutex_);
  image_hook_ = std::move(hook);
}

std::optional<MemoryNetwork::Endpoint> MemoryNetwork::route(NodeId from, NodeId to) const {
  const auto found = endpoints_.find(to);
  if (found == endpoints_.end() || isolated_.contains(from) || isolated_.contains(to)) {
    return std::nullopt;
  }
  return found->second;
}

}  // namespace kelbrant::raft
