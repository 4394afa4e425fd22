// Which nodes are members and respond. The cluster's own table of nodes is not enough: it keeps
// nodes that have left, and does not show when one is down.

import { Code, ConnectError, type CallOptions } from "@connectrpc/connect";
import type { ClusterStatus, NodeStatusInfo } from "@schema/admin_inspect_pb";
import { NodeStatus } from "@schema/meta_pb";
import { inspect, models, quietly } from "./clients";
import { usePoll } from "./live";

export function hasLeft(cluster: ClusterStatus, { nodeId, status }: NodeStatusInfo): boolean {
  return (
    status === NodeStatus.DRAINING &&
    !cluster.shards.some(({ members }) => members.includes(nodeId))
  );
}

/** The nodes that do not answer the one that is asked; nothing until that is known. */
export function useSilentNodes(): bigint[] | undefined {
  // Used only because this call asks all nodes, and lists those that did not answer.
  const usage = usePoll(5000, (options) => models.getLlmUsage({}, { ...options, ...quietly() }));
  // A node without that service has no others to ask.
  const isAlone = usage.error?.code === Code.Unimplemented;
  return usage.data?.unreachableNodes ?? (isAlone ? [] : undefined);
}

/** Only as long is a node waited for. */
const PATIENCE_MS = 3000;

/** What all nodes answer together. Those that are away have nothing to say. */
export async function askAllNodes<T>(
  options: CallOptions,
  ask: (options: CallOptions, node: NodeStatusInfo) => Promise<T[]>,
): Promise<T[]> {
  const cluster = await inspect.getClusterStatus({}, options);
  const asked = cluster.nodes
    .filter((node) => !hasLeft(cluster, node))
    .map((node) => {
      const headers = { "kelbrant-node": String(node.nodeId) };
      return ask({ ...options, headers, timeoutMs: PATIENCE_MS }, node).catch((error: unknown) => {
        const { code } = ConnectError.from(error);
        if (code === Code.Unavailable || code === Code.DeadlineExceeded) return [];
        throw error;
      });
    });
  return (await Promise.all(asked)).flat();
}
