// Lets other nodes read the packs in this node's shards: two streaming methods of `RaftService`,
// whose other methods are in raft/net/. Each request must be signed, whatever the transport, and
// sees all that was committed before it.

#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "cluster/coordinator.h"
#include "edge/routes.h"
#include "edge/status.h"
#include "exec/engine.h"
#include "graph/error.h"
#include "raft/net/shard_host.h"
#include "wire/pb/raft.h"

namespace kelbrant::pack {

class PackPeerService : public std::enable_shared_from_this<PackPeerService> {
 public:
  PackPeerService(std::shared_ptr<const raft::ShardHost> host,
                  std::shared_ptr<const cluster::Coordinator> coordinator)
      : host_(std::move(host)), coordinator_(std::move(coordinator)) {}

  // The routes keep the service alive.
  void add_to(edge::Routes& routes);

 private:
  // The records of a pack: its nodes, then its edges, each in the order of their uuids.
  edge::Result<> read_source(const pb::PackSourceReadReq& request,
                             const edge::Writer<pb::PackSourceRecord>& records) const;

  // The pack's file. Only a stream that ends in success has brought all of it.
  edge::Result<> read_artifact(const pb::PackArtifactReadReq& request,
                               const edge::Writer<pb::PackArtifactChunk>& chunks) const;

  const std::shared_ptr<const raft::ShardHost> host_;
  const std::shared_ptr<const cluster::Coordinator> coordinator_;
};

// The first steps of reading a pack's file, whether for this node or for a peer.
edge::Result<> validate_pack_artifact_read(uint64_t scope, ByteView cid, uint64_t max_bytes);
edge::Result<std::shared_ptr<exec::Engine>> artifact_replica(
    const raft::ShardHost& host, const cluster::Coordinator& coordinator, uint32_t shard);
edge::Status pack_artifact_read_status(const Error& error);

}  // namespace kelbrant::pack
