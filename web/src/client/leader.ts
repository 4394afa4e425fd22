// Who leads a shard, as far as the node knows. It writes 0 for nobody, and 0 is a node's id, too.

import { RaftState, type ClusterStatus, type ShardStatusInfo } from "@schema/admin_inspect_pb";

export function leaderOf(cluster: ClusterStatus, shard: ShardStatusInfo): bigint | undefined {
  const named = shard.currentLeader || shard.leaderNode;
  if (named !== 0n) return named;
  const zero = cluster.nodes.find((node) => node.nodeId === 0n);
  const leads = shard.state === RaftState.LEADER || zero?.leadsShards.includes(shard.shardId);
  return zero && leads ? 0n : undefined;
}
