import {
  MemoryOpBlockedKind as Blocked,
  type MemoryOpBlockedOn,
  type MemoryOpInfo,
} from "@schema/admin_inspect_pb";
import { useState } from "react";
import { inspect } from "../../client/clients";
import { useOperations } from "../../client/learning";
import { usePoll } from "../../client/live";
import { askAllNodes } from "../../client/nodes";
import { Dialog } from "../../ui/dialog";
import { instant, microseconds, uuid } from "../../ui/format";
import { Button, Checkbox } from "../../ui/form";
import { Badge, Card, Empty, Id, Loaded } from "../../ui/parts";
import { Table } from "../../ui/table";

/** "ENRICH_STATE_FACTS_EXTRACTED" as people say it */
const stateName = (label: string) =>
  label
    .replace(/^ENRICH_STATE_/, "")
    .toLowerCase()
    .replaceAll("_", " ");

function nameOf(on: MemoryOpBlockedOn | undefined): string | undefined {
  switch (on?.kind) {
    case Blocked.LLM:
      return `the ${on.role} model${on.model && ` ${on.model}`}${on.provider && ` at ${on.provider}`}`;
    case Blocked.RAFT_PROPOSE:
      return `the replicas of shard ${on.group}`;
    case Blocked.GROUP_LOCK:
      return `an earlier turn of the group${on.reason && ` (${on.reason})`}`;
    case Blocked.BUILD:
      return `its models: ${on.reason}`;
    case Blocked.QUEUE:
      return on.reason;
    default:
      return undefined;
  }
}

const waitsFor = ({ error, blockedOn }: MemoryOpInfo) =>
  error ? "another attempt" : nameOf(blockedOn);

/** What is being learned now, or was a moment ago. */
export function Operations({ group }: { group: string }) {
  const [onlyWaiting, setOnlyWaiting] = useState(false);
  const [opened, setOpened] = useState<MemoryOpInfo>();
  const operations = useOperations(group);
  return (
    <Card
      title={group ? `Turns of ${group} at work` : "Turns at work"}
      actions={
        <Checkbox label="Only those that wait" checked={onlyWaiting} onChange={setOnlyWaiting} />
      }
    >
      <Loaded poll={operations}>
        {(operations) => (
          <Table
            name="health.operations"
            label="Turns at work"
            rows={onlyWaiting ? operations.filter(waitsFor) : operations}
            rowKey={(op) => uuid(op.opId)}
            sort="-Age"
            empty={
              <Empty title="Nothing is being learned">
                Turns show up here while a model reads them, and for a moment afterwards.
              </Empty>
            }
            columns={[
              { label: "Turn", show: (op) => <Id length={8}>{uuid(op.opId)}</Id> },
              ...(group ? [] : [{ label: "Group", value: (op: MemoryOpInfo) => op.groupId }]),
              {
                label: "State",
                value: (op) => op.state,
                show: (op) => (
                  <>
                    {stateName(op.stateLabel)}
                    {op.error && <div className="problem">{op.error}</div>}
                  </>
                ),
              },
              {
                label: "Waits for",
                value: (op) => waitsFor(op) ?? "nothing",
              },
              {
                label: "Attempt",
                value: (op) => op.attempt,
                isNumber: true,
              },
              {
                label: "Age",
                value: (op) => op.ageUs,
                show: (op) => (op.createdUs > 0n ? microseconds(op.ageUs) : "not begun"),
                isNumber: true,
              },
              {
                label: "",
                show: (op) => (
                  <Button
                    look="plain"
                    onClick={() => setOpened(op)}
                    aria-label={`History of ${uuid(op.opId)}`}
                  >
                    History
                  </Button>
                ),
              },
            ]}
          />
        )}
      </Loaded>
      {opened && <History of={opened} onClose={() => setOpened(undefined)} />}
    </Card>
  );
}

function History({ of: operation, onClose }: { of: MemoryOpInfo; onClose: () => void }) {
  const trace = usePoll(
    3000,
    (options) =>
      askAllNodes(
        options,
        async (options) =>
          (await inspect.getMemoryOpTrace({ opId: operation.opId }, options)).events,
      ),
    uuid(operation.opId),
  );
  return (
    <Dialog title={`Turn ${uuid(operation.opId)}`} isWide onClose={onClose}>
      <Loaded poll={trace}>
        {(events) => (
          <Table
            label="What happened to it"
            rows={events}
            rowKey={(_, index) => index}
            sort="When"
            empty={<Empty title="No step has been recorded" />}
            columns={[
              {
                label: "When",
                value: (event) => event.atUs,
                show: (event) => <span className="nowrap">{instant(event.atUs)}</span>,
              },
              {
                label: "Step",
                show: (event) => (
                  <>
                    {stateName(event.fromLabel)} → {stateName(event.toLabel)}
                  </>
                ),
              },
              {
                label: "Outcome",
                value: (event) => event.ok,
                show: (event) => (
                  <>
                    <Badge tone={event.ok ? "good" : "bad"}>{event.ok ? "done" : "failed"}</Badge>{" "}
                    {event.detail}
                  </>
                ),
              },
              { label: "Waited for", value: (event) => nameOf(event.blockedOn) ?? "nothing" },
              {
                label: "Took",
                value: (event) => event.durUs,
                show: (event) => microseconds(event.durUs),
                isNumber: true,
              },
            ]}
          />
        )}
      </Loaded>
    </Dialog>
  );
}
