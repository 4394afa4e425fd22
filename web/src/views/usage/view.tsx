import type { GroupStats } from "@schema/admin_inspect_pb";
import { LlmCostSource, type GetLlmUsageResponse, type LlmUsageRow } from "@schema/llm_config_pb";
import { GroupChooser, LoadedGroup, useGroup } from "../../app/GroupChooser";
import { linkTo } from "../../app/route";
import { inspect, models } from "../../client/clients";
import { usePoll } from "../../client/live";
import { useNames } from "../../client/names";
import { ago, count, microUsd, milliseconds, uuid } from "../../ui/format";
import {
  Bar,
  Card,
  Empty,
  Id,
  Loaded,
  Notice,
  Problem,
  Stat,
  Stats,
  ViewHead,
} from "../../ui/parts";
import { Table } from "../../ui/table";

const INTERVAL = 3000;

export default function Usage() {
  const [group] = useGroup();
  const usage = usePoll(INTERVAL, (options) => models.getLlmUsage({}, options));
  const stats = usePoll(
    INTERVAL,
    (options) => inspect.getGroupStats({ groupId: group }, options),
    group || null,
  );
  return (
    <>
      <ViewHead title="Usage" polls={group ? [usage, stats] : [usage]}>
        <GroupChooser />
      </ViewHead>
      <Loaded poll={usage} service="model configuration">
        {(usage) => <Models usage={usage} />}
      </Loaded>
      {group ? (
        <LoadedGroup poll={stats}>{(stats) => <Group stats={stats} />}</LoadedGroup>
      ) : (
        <Card title="A group">
          <Empty title="Choose a group">
            To see how much it remembers, and what is read most. A group appears in the list once a
            model has learned from its turns.
          </Empty>
        </Card>
      )}
    </>
  );
}

const sum = (rows: LlmUsageRow[], figure: (row: LlmUsageRow) => bigint) =>
  rows.reduce((total, row) => total + figure(row), 0n);

const COST_SOURCES: Partial<Record<LlmCostSource, string>> = {
  [LlmCostSource.NONE]: "no price known",
  [LlmCostSource.TABLE]: "by list price",
  [LlmCostSource.INCLUDED]: "included",
  [LlmCostSource.REPLY]: "as billed",
};

function Models({ usage }: { usage: GetLlmUsageResponse }) {
  const { rows } = usage;
  const calls = sum(rows, (row) => row.calls);
  const priced = rows.filter((row) => row.costSource !== LlmCostSource.NONE);
  const cost = microUsd(sum(priced, (row) => row.costMicroUsd));
  const isWhole = priced.length === rows.length;
  return (
    <Card
      title="Language models"
      actions={<span className="weak small">On all nodes, since they started</span>}
    >
      {usage.partial && (
        <Notice tone="warn">
          Not counted, because they did not answer: node {usage.unreachableNodes.join(", node ")}.
        </Notice>
      )}
      {rows.length === 0 ? (
        <Empty title="No model has been asked yet">
          Add a turn to a group, or <a href={linkTo("providers")}>set up a provider</a> first.
        </Empty>
      ) : (
        <>
          <Stats>
            <Stat
              label="Calls"
              value={count(calls)}
              note={`${count(sum(rows, (row) => row.errors))} failed`}
            />
            <Stat label="Tokens sent" value={count(sum(rows, (row) => row.inputTokens))} />
            <Stat label="Tokens received" value={count(sum(rows, (row) => row.outputTokens))} />
            <Stat
              label="Cost"
              value={isWhole ? cost : "unknown"}
              note={
                !isWhole &&
                (priced.length > 0 ? `${cost} where a price is known` : "no price is known")
              }
            />
          </Stats>
          <Table
            name="usage.models"
            label="Usage by model, role and kind of call"
            rows={rows}
            rowKey={(row) => [row.provider, row.model, row.role, row.kind].join("\n")}
            sort="-Calls"
            columns={[
              {
                label: "Model",
                value: (row) => row.model,
                show: (row) => (
                  <>
                    {row.model}
                    <div className="weak small">{row.provider}</div>
                  </>
                ),
              },
              { label: "Role", value: (row) => row.role || "none" },
              { label: "Kind", value: (row) => row.kind },
              {
                label: "Calls",
                value: (row) => row.calls,
                show: (row) => (
                  <Bar share={Number(row.calls) / Number(calls || 1n)}>{count(row.calls)}</Bar>
                ),
                isNumber: true,
              },
              { label: "Failed", value: (row) => row.errors, isNumber: true },
              { label: "Tokens in", value: (row) => row.inputTokens, isNumber: true },
              { label: "Tokens out", value: (row) => row.outputTokens, isNumber: true },
              {
                label: "Cost",
                value: (row) => row.costMicroUsd,
                show: (row) => (
                  <>
                    {row.costSource !== LlmCostSource.NONE && microUsd(row.costMicroUsd)}
                    <div className="weak small">{COST_SOURCES[row.costSource]}</div>
                  </>
                ),
                isNumber: true,
              },
              {
                label: "Median",
                value: (row) => row.recent?.p50Ms ?? 0,
                show: (row) => (row.recent ? milliseconds(row.recent.p50Ms) : "–"),
                isNumber: true,
              },
              {
                label: "Mean",
                value: (row) => row.recent?.avgMs ?? 0,
                show: (row) => (row.recent ? milliseconds(row.recent.avgMs) : "–"),
                isNumber: true,
              },
              {
                label: "Slowest",
                value: (row) => row.recent?.maxMs ?? 0,
                show: (row) => (row.recent ? milliseconds(row.recent.maxMs) : "–"),
                isNumber: true,
              },
            ]}
          />
        </>
      )}
      {rows.length > 0 && <p className="weak small">Times are those of the last five minutes.</p>}
    </Card>
  );
}

const VECTOR_KINDS = ["names", "facts", "reviews"];

function Group({ stats }: { stats: GroupStats }) {
  const most = stats.hotList.reduce(
    (most, { accessCount }) => Math.max(most, Number(accessCount)),
    1,
  );
  const { names, hidden } = useNames(
    stats.hotList.map((element) => uuid(element.uuid)),
    stats.groupId,
  );
  return (
    <>
      <Card
        title={`Group ${stats.groupId}`}
        actions={<span className="weak small">On shard {stats.shardId}</span>}
      >
        <Stats>
          <Stat label="Nodes" value={count(stats.elementCount)} />
          <Stat label="Relationships" value={count(stats.edgeCount)} />
          <Stat label="Turns not learned yet" value={count(stats.enrichQueueDepth)} />
          <Stat label="Subscriptions" value={count(stats.subscriptionCount)} note="of the shard" />
          <Stat
            label="Dream jobs"
            value={count(stats.dreamQueueDepth)}
            note="waiting on the shard"
          />
          <Stat label="Outbox" value={count(stats.outboxDepth)} note="rows for other shards" />
        </Stats>
        {stats.indexSizes.length > 0 && (
          <Table
            name="usage.indexes"
            label="Vector indexes of the shard"
            rows={stats.indexSizes}
            rowKey={(index) => index.vkind}
            columns={[
              {
                label: "Vectors of the shard",
                value: (index) => VECTOR_KINDS[index.vkind] ?? `kind ${index.vkind}`,
              },
              { label: "Can be found", value: (index) => index.liveCount, isNumber: true },
              { label: "With deleted ones", value: (index) => index.nodeCount, isNumber: true },
            ]}
          />
        )}
      </Card>
      <Card
        title="Read most often"
        actions={<span className="weak small">On the shard, from this node</span>}
      >
        <Problem error={hidden} hides="What these ids stand for" />
        <Table
          name="usage.hot"
          label="Read most often"
          rows={stats.hotList}
          rowKey={(element) => uuid(element.uuid)}
          empty={
            <Empty title="Nothing has been read from this node">
              Searches and Cypher count as reading.
            </Empty>
          }
          columns={[
            {
              label: "What",
              show: (element) => {
                const id = uuid(element.uuid);
                return (
                  <>
                    <div className="excerpt">{names.get(id)?.title}</div>
                    <Id length={8}>{id}</Id>
                  </>
                );
              },
            },
            { label: "Group", show: (element) => names.get(uuid(element.uuid))?.group },
            {
              label: "Reads",
              value: (element) => element.accessCount,
              show: (element) => (
                <Bar share={Number(element.accessCount) / most}>{count(element.accessCount)}</Bar>
              ),
              isNumber: true,
            },
            {
              label: "Last",
              value: (element) => element.lastAccessMs,
              show: (element) => ago(element.lastAccessMs * 1000n),
            },
          ]}
        />
      </Card>
    </>
  );
}
