// A whole node that installs packs: a cluster of one, with every commit on the disk.

#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "node/bring_up.h"
#include "node/cluster_node.h"
#include "pack/format/testing/packs.h"
#include "pack/install/installer.h"
#include "samples.h"
#include "service/packs/pack_service.h"
#include "workloads.h"

namespace kelbrant::bench {

inline std::string text(Random& random, size_t size) {
  std::string text;
  while (text.size() < size) text += word(random) + ' ';
  text.resize(size);
  return text;
}

// Half of the records are edges.
inline Bytes file_of(uint64_t records, size_t text_size) {
  Random random(records + text_size);
  pack::PackContent content;
  const uint64_t nodes = records / 2;
  for (uint64_t i = 0; i < nodes; ++i) {
    must(content.add(pb::PackNode{.local_id = pack::id_of(i),
                                  .labels = {"Entity", "Person"},
                                  .name = fmt::format("Person {}", i),
                                  .summary = text(random, text_size),
                                  .created_at_us = 1}));
    must(content.add(pb::PackEdge{.local_id = pack::id_of(nodes + i),
                                  .source_local_id = pack::id_of(i),
                                  .target_local_id = pack::id_of((i + 1) % nodes),
                                  .edge_type = "RELATES_TO",
                                  .name = "knows",
                                  .fact = text(random, text_size),
                                  .created_at_us = 1}));
  }
  return must(pack::write_to_bytes(
      must(pack::CanonicalPack::normalize(pack::plain_manifest(), std::move(content), {}))));
}

class BenchNode {
 public:
  explicit BenchNode(const std::string& dir) : node_(config(dir)) {
    must(node::open_cluster_node(node_));
    server_ = must(node::bring_up(node_));
  }

  struct Cost {
    Bytes cid;
    double seconds = 0;
    uint64_t checking_bytes = 0;  // how far memory grew while the file was verified
  };
  Cost install(ByteView file, const std::string& recipient = "home") {
    pack::StagingSink sink =
        must(node_.handles.packs->staging().receive({.recipient_group = recipient}));
    must(sink.write(file));
    pack::StagedArtifact artifact = std::move(sink).finish();
    Cost cost;
    pack::VerifiedStagedPack pack;
    const auto start = std::chrono::steady_clock::now();
    cost.checking_bytes = peak_growth(
        [&] { pack = must(pack::verify_staged(artifact, false, {.allow_unsigned = true}, 0)); });
    cost.cid = must(node_.handles.pack_installer->install(std::move(pack), std::move(artifact), ""))
                   .pack_cid;
    cost.seconds = seconds_since(start);
    return cost;
  }

  const std::string& address() const { return node_.config.listen; }
  const service::Collaborators& handles() const { return node_.handles; }

 private:
  static node::NodeConfig config(const std::string& dir) {
    // The port is free again until the node binds it. No other program here takes it meanwhile.
    const std::string address = must(edge::Listener::bind("127.0.0.1:0")).address();
    node::NodeConfig config{.data_dir = dir, .listen = address};
    config.cluster.stand_alone(address);
    config.cluster.owner_shards = 1;
    return config;
  }

  node::Node node_;
  std::unique_ptr<edge::Server> server_;
};

}  // namespace kelbrant::bench
