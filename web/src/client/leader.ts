// Who leads a shard, as far as the node knows.

import { RaftState, type ClusterStatus, type ShardStatusInfo } from "@schema/admin_inspect_pb";

export function leaderOf(cluster: ClusterStatus, shard: ShardStatusInfo): bigint | undefined {
  // The node is a member and hears it from the leader itself.
  if (shard.state !== RaftState.UNSPECIFIED) return shard.currentLeader;
  if (shard.leaderNode !== 0n) return shard.leaderNode;
  // Here 0 stands for nobody, or for the node with that id.
  const zero = cluster.nodes.find((node) => node.nodeId === 0n);
  return zero?.leadsShards.includes(shard.shardId) ? 0n : undefined;
}
