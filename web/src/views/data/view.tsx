import type { StoreOverview } from "@schema/admin_inspect_pb";
import { useState } from "react";
import { GroupChooser } from "../../app/GroupChooser";
import { linkTo } from "../../app/route";
import { Wipe } from "../../app/Wipe";
import { inspect } from "../../client/clients";
import { usePoll } from "../../client/live";
import { useKept } from "../../client/store";
import { count, percent } from "../../ui/format";
import { Button, Checkbox } from "../../ui/form";
import { Bar, Card, Empty, Loaded, Stat, Stats, ViewHead } from "../../ui/parts";
import { Table } from "../../ui/table";
import { Checkpoints } from "./Checkpoints";
import { Deletion } from "./Deletion";
import { FAMILIES } from "./families";
import { Postings } from "./Postings";

export default function Data() {
  const overview = usePoll(15_000, (options) => inspect.getStoreOverview({}, options));
  const [toDelete, setToDelete] = useState<string>();
  return (
    <>
      <ViewHead title="Data" polls={[overview]}>
        <GroupChooser />
      </ViewHead>
      <Loaded poll={overview}>
        {(overview) => (
          <>
            <Stats>
              <Stat
                label="Rows"
                value={count(overview.totalRows)}
                note="on this node, without its bookkeeping"
              />
              <Stat
                label="Groups"
                value={count(new Set(overview.groups.map((group) => group.groupId)).size)}
                note="with nodes in the graph"
              />
              <Stat
                label="Shards"
                value={count(overview.shards.length)}
                note={overview.shards.map((shard) => `shard ${shard}`).join(", ")}
              />
            </Stats>
            <Groups overview={overview} onDelete={setToDelete} />
          </>
        )}
      </Loaded>
      <Checkpoints shards={overview.data?.shards ?? []} />
      <Postings />
      {overview.data && <Families overview={overview.data} />}
      <Wipe asked={toDelete} onAsk={setToDelete} onDeleted={overview.refresh} />
      <Deletion onDeleted={overview.refresh} />
    </>
  );
}

function Groups(props: { overview: StoreOverview; onDelete: (group: string) => void }) {
  const { groups } = props.overview;
  const most = groups.reduce((most, group) => Math.max(most, Number(group.elementCount)), 1);
  return (
    <Card title="Groups">
      <Table
        name="data.groups"
        label="Groups"
        rows={groups}
        // A group that moves between shards is listed for each.
        rowKey={(group, index) => `${group.groupId}\n${index}`}
        sort="-Nodes"
        empty={
          <Empty title="No group yet">
            A group appears once a model has learned from its turns.{" "}
            <a href={linkTo("providers")}>Set up a provider</a>, and let an agent add a turn, as{" "}
            <code>examples/ada.py</code> does.
          </Empty>
        }
        columns={[
          {
            label: "Group",
            value: (group) => group.groupId,
            show: (group) => <a href={linkTo("data", { group: group.groupId })}>{group.groupId}</a>,
          },
          {
            label: "Nodes",
            value: (group) => group.elementCount,
            show: (group) => (
              <Bar share={Number(group.elementCount) / most}>{count(group.elementCount)}</Bar>
            ),
            isNumber: true,
          },
          {
            label: "Coherence",
            value: (group) => group.coherence,
            show: (group) => (
              <a href={linkTo("health", { group: group.groupId })}>{percent(group.coherence)}</a>
            ),
            isNumber: true,
          },
          {
            label: "",
            show: ({ groupId }) => (
              <span className="row">
                <a href={linkTo("search", { group: groupId })}>Search</a>
                <a href={linkTo("cypher", { group: groupId })}>Cypher</a>
                <Button
                  look="plain danger"
                  onClick={() => props.onDelete(groupId)}
                  aria-label={`Delete the group ${groupId}`}
                >
                  Delete
                </Button>
              </span>
            ),
          },
        ]}
      />
    </Card>
  );
}

function Families({ overview: { cfCounts } }: { overview: StoreOverview }) {
  const [withEmpty, setWithEmpty] = useKept("data.empty", false);
  const most = cfCounts.reduce((most, family) => Math.max(most, Number(family.rows)), 1);
  return (
    <Card
      title="Rows by family"
      actions={<Checkbox label="Also empty ones" checked={withEmpty} onChange={setWithEmpty} />}
    >
      <Table
        name="data.families"
        label="Rows by family"
        rows={cfCounts.filter(({ rows }) => withEmpty || rows > 0n)}
        rowKey={(family) => family.cf}
        sort="-Rows"
        empty={
          <Empty title="Nothing is stored yet">
            The first turn of an agent fills several families.
          </Empty>
        }
        columns={[
          {
            label: "Family",
            value: (family) => family.cf,
            show: (family) => <code>{family.cf}</code>,
          },
          { label: "What it holds", value: (family) => FAMILIES[family.cf] ?? "" },
          {
            label: "Rows",
            value: (family) => family.rows,
            show: (family) => <Bar share={Number(family.rows) / most}>{count(family.rows)}</Bar>,
            isNumber: true,
          },
        ]}
      />
    </Card>
  );
}
