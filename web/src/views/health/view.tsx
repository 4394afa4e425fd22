import type { GroupStats, PipelineStatusInfo } from "@schema/admin_inspect_pb";
import { GroupChooser, LoadedGroup, useGroup } from "../../app/GroupChooser";
import { linkTo } from "../../app/route";
import { inspect } from "../../client/clients";
import { isReady, outagesOf, usePipelines } from "../../client/learning";
import { usePoll } from "../../client/live";
import { ago, count, percent, ratio } from "../../ui/format";
import { Badge, Bar, Card, Empty, Facts, Loaded, Stat, Stats, ViewHead } from "../../ui/parts";
import { Table } from "../../ui/table";
import { Operations } from "./Operations";

export default function Health() {
  const [group] = useGroup();
  const stats = usePoll(
    3000,
    (options) => inspect.getGroupStats({ groupId: group }, options),
    group || null,
  );
  const pipelines = usePipelines();
  return (
    <>
      <ViewHead title="Health" polls={group ? [stats, pipelines] : [pipelines]}>
        <GroupChooser />
      </ViewHead>
      {group ? (
        <LoadedGroup poll={stats}>{(stats) => <Coherence stats={stats} />}</LoadedGroup>
      ) : (
        <Card title="Coherence">
          <Empty title="Choose a group">
            To see how well its memory holds together. A group appears in the list once a model has
            learned from its turns.
          </Empty>
        </Card>
      )}
      <Loaded poll={pipelines}>{(shards) => <Pipelines shards={shards} />}</Loaded>
      <Operations group={group} />
    </>
  );
}

function Coherence({ stats }: { stats: GroupStats }) {
  const { coherence, counters } = stats.coherence ?? { coherence: 1 };
  return (
    <Card
      title={`Coherence of ${stats.groupId}`}
      actions={<span className="weak small">On shard {stats.shardId}</span>}
    >
      <Stats>
        <Stat
          label="Coherence"
          value={percent(coherence)}
          note={<Bar share={coherence}>{coherence > 0.8 ? "holds together" : "worth a look"}</Bar>}
        />
        <Stat
          label="Orphans"
          value={count(counters?.orphanCount ?? 0)}
          note="nodes without a relationship"
        />
        <Stat
          label="Contradictions"
          value={count(counters?.contradictionCount ?? 0)}
          note="facts that exclude each other"
        />
        <Stat
          label="Duplicates"
          value={count(counters?.duplicationCount ?? 0)}
          note="the same thing twice"
        />
        <Stat
          label="Spread of confidence"
          value={ratio(counters?.confN ? counters.confM2 / Number(counters.confN) : 0)}
          note="variance between facts"
        />
      </Stats>
      <Facts
        of={[
          ["Apply lag of the shard", `${count(stats.applyLag)} log entries`],
          ["Turns not learned yet", count(stats.enrichQueueDepth)],
        ]}
      />
    </Card>
  );
}

/** Why nothing is learned, if that is so. */
function Pipelines({ shards }: { shards: PipelineStatusInfo[] }) {
  return (
    <Card title="Learning from turns">
      <Table
        name="health.pipelines"
        label="Learning from turns, by shard"
        rows={shards}
        rowKey={(shard) => shard.shardId}
        sort="Shard"
        empty={
          <Empty title="No shard learns">
            Those of plain “kelbrant serve” do once they have a leader; --minimal does not.
          </Empty>
        }
        columns={[
          { label: "Shard", value: (shard) => shard.shardId },
          {
            label: "State",
            value: (shard) => shard.gated,
            show: (shard) =>
              shard.gated ? (
                <>
                  <Badge tone="warn">waiting</Badge> {shard.reason}.{" "}
                  <a href={linkTo("providers")}>See Providers</a>
                </>
              ) : outagesOf([shard]).length === 0 ? (
                <Badge tone="good">working</Badge>
              ) : (
                <Badge tone="warn">held up</Badge>
              ),
          },
          {
            label: "Models",
            value: (shard) => shard.members.filter(isReady).length,
            show: (shard) => {
              const faults = [
                ...shard.members
                  .filter((member) => !member.ok)
                  .map((member) => `${member.role}, ${member.profileId}: ${member.error}`),
                ...outagesOf([shard]),
              ];
              return (
                <>
                  {shard.members.filter(isReady).length} of {shard.members.length} ready
                  {faults.map((fault) => (
                    <div key={fault}>{fault}</div>
                  ))}
                </>
              );
            },
          },
          {
            label: "Set up",
            value: (shard) => shard.updatedUs,
            show: (shard) => <span className="nowrap">{ago(shard.updatedUs)}</span>,
          },
        ]}
      />
    </Card>
  );
}
