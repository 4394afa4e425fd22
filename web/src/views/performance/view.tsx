import { RaftState, type ClusterStatus, type PerformanceMetrics } from "@schema/admin_inspect_pb";
import { Fragment, useRef } from "react";
import { inspect } from "../../client/clients";
import { leaderOf } from "../../client/leader";
import { usePoll } from "../../client/live";
import { bytes, count, duration, enumName, milliseconds, rate } from "../../ui/format";
import { Badge, Card, Empty, Loaded, Sparkline, Stat, Stats, ViewHead } from "../../ui/parts";
import { Table } from "../../ui/table";

const INTERVAL = 2000;

export default function Performance() {
  const metrics = usePoll(INTERVAL, (options) => inspect.getPerformanceMetrics({}, options));
  const cluster = usePoll(INTERVAL, (options) => inspect.getClusterStatus({}, options));
  return (
    <>
      <ViewHead title="Performance" polls={[metrics, cluster]} />
      <Loaded poll={metrics}>{(metrics) => <Node metrics={metrics} />}</Loaded>
      <Loaded poll={cluster}>{(status) => <Shards status={status} />}</Loaded>
    </>
  );
}

/** A name that may go on in the next line before each of its words. */
function breakable(name: string) {
  return name.split(/(?=[A-Z])/).map((word, at) => (
    <Fragment key={at}>
      <wbr />
      {word}
    </Fragment>
  ));
}

function Node({ metrics }: { metrics: PerformanceMetrics }) {
  const { storage, methods } = metrics;
  const time = (label: string, value: (row: (typeof methods)[number]) => number) => ({
    label,
    value,
    show: (row: (typeof methods)[number]) => milliseconds(value(row)),
    isNumber: true,
  });
  return (
    <>
      <Stats>
        <Stat label="This node is up for" value={duration(metrics.uptimeSecs)} />
        <Stat label="Requests" value={count(metrics.totalRequests)} note={rate(metrics.qps)} />
        <Stat
          label="On disk"
          value={bytes(storage?.totalBytes ?? 0)}
          note={`${count(storage?.totalSstables ?? 0)} table files, without what is still in memory`}
        />
        <Stat label="Apply lag" value={count(metrics.applyLag)} note="log entries" />
      </Stats>
      <Card
        title="Methods"
        actions={
          <span className="weak small">
            Since the node started. p50 to p99 are within a factor of two.
          </span>
        }
      >
        <Table
          name="performance.methods"
          label="Methods"
          rows={methods}
          rowKey={(row) => row.method}
          sort="-Rate"
          empty={<Empty title="No method has been called yet" />}
          columns={[
            {
              label: "Method",
              value: (row) => row.method,
              show: (row) => {
                const [, service, method] = row.method.split("/");
                return (
                  <>
                    {breakable(method ?? row.method)}
                    <div className="weak small">
                      {service?.replace(/^kelbrant\.v1\.|Service$/g, "")}
                    </div>
                  </>
                );
              },
            },
            { label: "Calls", value: (row) => row.count, isNumber: true },
            {
              label: "Rate",
              value: (row) => row.qps,
              show: (row) => rate(row.qps),
              isNumber: true,
            },
            time("p50", (row) => row.p50Ms),
            time("p95", (row) => row.p95Ms),
            time("p99", (row) => row.p99Ms),
            time("Mean", (row) => row.meanMs),
          ]}
        />
      </Card>
    </>
  );
}

const POINTS = 60;

/** How many entries each shard has applied between two answers, the latest last. */
function useCourse(status: ClusterStatus): Map<number, number[]> {
  const seen = useRef<ClusterStatus>(undefined);
  const course = useRef(new Map<number, number[]>());
  if (seen.current !== status) {
    for (const shard of status.shards) {
      const before = seen.current?.shards.find(({ shardId }) => shardId === shard.shardId);
      const applied = before ? Math.max(0, Number(shard.lastApplied - before.lastApplied)) : 0;
      const values = course.current.get(shard.shardId) ?? [];
      course.current.set(shard.shardId, [...values, applied].slice(-POINTS));
    }
    seen.current = status;
  }
  return course.current;
}

function Shards({ status }: { status: ClusterStatus }) {
  const course = useCourse(status);
  return (
    <Card title="Shards" actions={<span className="weak small">As this node sees them</span>}>
      <Table
        name="performance.shards"
        label="Shards"
        rows={status.shards}
        rowKey={(shard) => shard.shardId}
        sort="Shard"
        columns={[
          { label: "Shard", value: (shard) => shard.shardId },
          {
            label: "State",
            value: (shard) => shard.state,
            show: (shard) =>
              shard.installing ? (
                <Badge tone="warn">installing a snapshot</Badge>
              ) : shard.state === RaftState.UNSPECIFIED ? (
                <span className="weak">not on this node</span>
              ) : (
                enumName(RaftState, shard.state)
              ),
          },
          {
            label: "Leader",
            value: (shard) => leaderOf(status, shard) ?? -1n,
            show: (shard) => {
              const leader = leaderOf(status, shard);
              return (
                <span className="nowrap">{leader === undefined ? "none" : `node ${leader}`}</span>
              );
            },
          },
          { label: "Term", value: (shard) => shard.term, isNumber: true },
          { label: "Applied", value: (shard) => shard.lastApplied, isNumber: true },
          { label: "Lag", value: (shard) => shard.applyLag, isNumber: true },
          {
            label: "Applied lately",
            show: (shard) => {
              const values = course.get(shard.shardId) ?? [];
              return (
                <Sparkline
                  values={values}
                  label={`Shard ${shard.shardId} applied ${values.at(-1) ?? 0} entries since the last answer`}
                />
              );
            },
          },
        ]}
      />
    </Card>
  );
}
