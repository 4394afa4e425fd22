// Who leads a shard, as far as the node knows.

import { RaftState, type ClusterStatus, type ShardStatusInfo } from "@schema/admin_inspect_pb";
import { ShardKind } from "@schema/meta_pb";

/** Whether it is the group that keeps what the cluster knows of itself, which is listed first. */
export const isMeta = ({ kind }: ShardStatusInfo) => kind === ShardKind.UNSPECIFIED;

export function leaderOf(cluster: ClusterStatus, shard: ShardStatusInfo): bigint | undefined {
  // A member of the shard's group knows its leader.
  if (shard.state !== RaftState.UNSPECIFIED) return shard.currentLeader;
  if (shard.leaderNode !== 0n) return shard.leaderNode;
  // 0 is ambiguous: there is no leader, or it is the node with id 0.
  const zero = cluster.nodes.find((node) => node.nodeId === 0n);
  return zero?.leadsShards.includes(shard.shardId) ? 0n : undefined;
}
