import { NodeStatus } from "@schema/meta_pb";
import { linkTo } from "../../app/route";
import { inspect } from "../../client/clients";
import { leaderOf } from "../../client/leader";
import { usePoll } from "../../client/live";
import { hasLeft, useSilentNodes } from "../../client/nodes";
import { count, counted } from "../../ui/format";
import { Card, Loaded, Notice, Stat, Stats, ViewHead } from "../../ui/parts";

export default function Overview() {
  const cluster = usePoll(2000, (options) => inspect.getClusterStatus({}, options));
  const silent = useSilentNodes();
  return (
    <>
      <ViewHead title="Overview" polls={[cluster]} />
      <Loaded poll={cluster}>
        {(status) => {
          const { shards, routingEpoch } = status;
          const nodes = status.nodes.filter((node) => !hasLeft(status, node));
          const up = nodes.filter(
            (node) => node.status === NodeStatus.UP && !silent?.includes(node.nodeId),
          ).length;
          const led = shards.filter((shard) => leaderOf(status, shard) !== undefined).length;
          const installing = shards.filter((shard) => shard.installing).length;
          const isWell = up === nodes.length && led === shards.length && installing === 0;
          return (
            <>
              {silent && (
                <Notice tone={isWell ? "good" : "warn"}>
                  {isWell
                    ? "All is well: every node is up, and every shard has a leader."
                    : "Something needs a look: see the figures below."}
                </Notice>
              )}
              <Stats>
                <Stat
                  label="Nodes"
                  value={count(nodes.length)}
                  note={`${up} up, ${nodes.length - up} not up`}
                />
                <Stat
                  label="Shards"
                  value={count(shards.length)}
                  note={`${led} with a known leader`}
                />
                <Stat label="Routing epoch" value={count(routingEpoch)} />
                <Stat
                  label="Installing a snapshot"
                  value={count(installing)}
                  note={
                    installing > 0
                      ? `${counted(installing, "shard")} not readable yet`
                      : "all steady"
                  }
                />
              </Stats>
              <div className="columns">
                <Card title="Cluster Status">
                  <p>
                    Compare the nodes: their builds, the shards they lead, and how far each one
                    lags.
                  </p>
                  <a href={linkTo("cluster")}>See Cluster Status</a>
                </Card>
                <Card title="Routing">
                  <p>See which shard owns which part of the data, and where its replicas are.</p>
                  <a href={linkTo("routing")}>See Routing</a>
                </Card>
              </div>
            </>
          );
        }}
      </Loaded>
    </>
  );
}
