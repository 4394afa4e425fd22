import type { ClusterStatus } from "@schema/admin_inspect_pb";
import { listed } from "../ui/format";
import { Notice } from "../ui/parts";

/** What is down, and what to do, once too few nodes answer for all shards to go on. */
export function Standstill(props: { cluster: ClusterStatus; answering: bigint[] | undefined }) {
  const { cluster, answering } = props;
  if (!answering) return null;
  const isSilent = (node: bigint) => !answering.includes(node);
  const stopped = cluster.shards.filter(
    ({ members }) => members.length > 0 && 2 * members.filter(isSilent).length >= members.length,
  );
  if (stopped.length === 0) return null;
  const silent = cluster.nodes
    .map(({ nodeId }) => nodeId)
    .filter((id) => isSilent(id) && stopped.some(({ members }) => members.includes(id)));
  const isOne = silent.length === 1;
  return (
    <Notice tone="bad">
      {listed("Node", silent)} {isOne ? "does" : "do"} not answer.{" "}
      {listed(
        "Shard",
        stopped.map(({ shardId }) => shardId),
      )}{" "}
      {stopped.length === 1 ? "has" : "have"} no majority, and can neither be read nor written.
      Start {isOne ? "it" : "them"} again, or mend the network between them: all goes on by itself,
      and nothing confirmed is lost. If disks are lost for good, see “Replace a node” in
      docs/operations.md.
    </Notice>
  );
}
