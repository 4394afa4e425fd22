// Which nodes are members and respond. The cluster's own table of nodes is not enough: it keeps
// nodes that have left, and does not show when one is down.

import { Code, ConnectError, type CallOptions } from "@connectrpc/connect";
import type { ClusterStatus, NodeStatusInfo } from "@schema/admin_inspect_pb";
import { NodeStatus } from "@schema/meta_pb";
import { inspect, toNode } from "./clients";
import { usePoll } from "./live";

export function hasLeft(
  cluster: { shards: { members: bigint[] }[] },
  { nodeId, status }: { nodeId: bigint; status: NodeStatus },
): boolean {
  return (
    status === NodeStatus.DRAINING &&
    !cluster.shards.some(({ members }) => members.includes(nodeId))
  );
}

/** Only as long is a node waited for. */
const PATIENCE_MS = 3000;

/** What all nodes answer together. Those that are away have nothing to say. */
export async function askAllNodes<T>(
  options: CallOptions,
  ask: (options: CallOptions, node: NodeStatusInfo, cluster: ClusterStatus) => Promise<T[]>,
): Promise<T[]> {
  const cluster = await inspect.getClusterStatus({}, options);
  const asked = cluster.nodes
    .filter((node) => !hasLeft(cluster, node))
    .map((node) => {
      const toIt = { ...options, headers: toNode(node.nodeId), timeoutMs: PATIENCE_MS };
      return ask(toIt, node, cluster).catch((error: unknown) => {
        const { code } = ConnectError.from(error);
        if (code === Code.Unavailable || code === Code.DeadlineExceeded) return [];
        throw error;
      });
    });
  return (await Promise.all(asked)).flat();
}

/** The nodes that answer; nothing until that is known. */
export function useAnswering(): bigint[] | undefined {
  const answering = usePoll(5000, (options) =>
    askAllNodes(options, async (options, { nodeId }) => {
      await inspect.getClusterStatus({}, options);
      return [nodeId];
    }),
  );
  return answering.data;
}
