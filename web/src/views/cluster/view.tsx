import { RaftState, type ClusterStatus, type NodeStatusInfo } from "@schema/admin_inspect_pb";
import { NodeStatus, ShardKind } from "@schema/meta_pb";
import { Standstill } from "../../app/Standstill";
import { inspect } from "../../client/clients";
import { isMeta, leaderOf } from "../../client/leader";
import { usePoll } from "../../client/live";
import { hasLeft, useAnswering } from "../../client/nodes";
import { enumName } from "../../ui/format";
import { Badge, Card, Loaded, ViewHead, type Tone } from "../../ui/parts";
import { Table } from "../../ui/table";

const STATUS_TONES: Partial<Record<NodeStatus, Tone>> = {
  [NodeStatus.UP]: "good",
  [NodeStatus.DOWN]: "bad",
};

export default function Cluster() {
  const cluster = usePoll(2000, (options) => inspect.getClusterStatus({}, options));
  const answering = useAnswering();
  return (
    <>
      <ViewHead title="Cluster Status" polls={[cluster]} />
      <Loaded poll={cluster}>
        {(status) => (
          <>
            <Standstill cluster={status} answering={answering} />
            <Nodes status={status} answering={answering} />
            <Shards status={status} />
          </>
        )}
      </Loaded>
    </>
  );
}

function Nodes(props: { status: ClusterStatus; answering: bigint[] | undefined }) {
  const { status, answering } = props;
  // The cluster's own table says who led last, though that node may be down.
  const ledBy = ({ nodeId }: NodeStatusInfo) =>
    status.shards.filter((shard) => !isMeta(shard) && leaderOf(status, shard) === nodeId);
  const stateOf = (node: NodeStatusInfo): [string, Tone] => {
    if (hasLeft(status, node)) return ["left", "neutral"];
    if (answering?.includes(node.nodeId) === false) return ["no answer", "bad"];
    return [enumName(NodeStatus, node.status), STATUS_TONES[node.status] ?? "warn"];
  };
  return (
    <Card title="Nodes">
      <Table
        name="cluster.nodes"
        label="Nodes"
        rows={status.nodes}
        rowKey={(node) => String(node.nodeId)}
        sort="Node"
        columns={[
          { label: "Node", value: (node) => node.nodeId },
          {
            label: "Status",
            value: (node) => stateOf(node)[0],
            show: (node) => {
              const [name, tone] = stateOf(node);
              return <Badge tone={tone}>{name}</Badge>;
            },
          },
          { label: "Address", value: (node) => node.addr },
          {
            label: "Leads shards",
            value: (node) => ledBy(node).length,
            show: (node) =>
              ledBy(node)
                .map(({ shardId }) => shardId)
                .join(", ") || "none",
          },
          { label: "Build", value: (node) => node.build || "not reported yet" },
        ]}
      />
    </Card>
  );
}

function Shards({ status }: { status: ClusterStatus }) {
  return (
    <Card title="Shards" actions={<span className="weak small">As this node sees them</span>}>
      <Table
        name="cluster.shards"
        label="Shards"
        rows={status.shards}
        rowKey={(shard) => shard.shardId}
        sort="Shard"
        columns={[
          { label: "Shard", value: (shard) => shard.shardId },
          {
            label: "Kind",
            value: (shard) => (isMeta(shard) ? "meta" : enumName(ShardKind, shard.kind)),
          },
          {
            label: "Leader",
            value: (shard) => leaderOf(status, shard) ?? -1n,
            show: (shard) => {
              const leader = leaderOf(status, shard);
              if (leader === undefined) return <Badge tone="warn">none known</Badge>;
              const isThisNode = shard.state === RaftState.LEADER;
              return (
                <span className="nowrap">
                  node {String(leader)}
                  {isThisNode && <span className="weak">, this one</span>}
                </span>
              );
            },
          },
          { label: "Term", value: (shard) => shard.term, isNumber: true },
          { label: "Applied", value: (shard) => shard.lastApplied, isNumber: true },
          { label: "Last log", value: (shard) => shard.lastLog, isNumber: true },
          { label: "Lag", value: (shard) => shard.applyLag, isNumber: true },
          {
            label: "Snapshot",
            value: (shard) => shard.installing,
            show: (shard) =>
              shard.installing ? <Badge tone="warn">installing</Badge> : <Badge>steady</Badge>,
          },
          {
            label: "Members",
            value: (shard) => shard.members.length,
            show: (shard) => shard.members.join(", ") || <span className="weak">not listed</span>,
          },
        ]}
      />
    </Card>
  );
}
