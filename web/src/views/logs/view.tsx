import { DebugCategory, DebugStage, DebugStatus, type DebugEvent } from "@schema/debug_log_pb";
import { useEffect, useState } from "react";
import { useGroup } from "../../app/GroupChooser";
import { settings } from "../../client/clients";
import { useAction, usePoll } from "../../client/live";
import { useKept } from "../../client/store";
import { count, counted, instant, microseconds } from "../../ui/format";
import { Button, Checkbox } from "../../ui/form";
import { Badge, Card, Empty, Loaded, Notice, Problem, ViewHead, type Tone } from "../../ui/parts";
import { Table } from "../../ui/table";
import { Deleting } from "./Deleting";
import { EventDialog } from "./EventDialog";
import { MOST_EVENTS, useLog, type Entry, type Log } from "./events";
import { EVERYTHING, Filters, nameOf } from "./Filters";
import "./logs.css";

const CAPTURE = "debug_log.enabled";

export default function Logs() {
  const [group, setGroup] = useGroup();
  const [chosen, choose] = useKept("logs.filter", EVERYTHING);
  const log = useLog({
    categories: chosen.category ? [Number(chosen.category)] : [],
    stages: chosen.stage ? [Number(chosen.stage)] : [],
    statuses: chosen.status ? [Number(chosen.status)] : [],
    groupId: group,
    sessionId: chosen.session,
  });
  const config = usePoll(5000, (options) => settings.getSettings({}, options));
  const isCapturing =
    config.data?.settings.find(({ key }) => key === CAPTURE)?.currentValue === "true";
  // The new position of the switch, shown until the settings are read again.
  const [wanted, setWanted] = useState<boolean>();
  useEffect(() => setWanted(undefined), [config.data]);
  const switching = useAction((value: boolean) =>
    settings.updateSetting({ key: CAPTURE, value: String(value) }),
  );
  const capture = async (value: boolean) => {
    setWanted(value);
    if (await switching.run(value)) config.refresh();
    else setWanted(undefined);
  };
  const showAll = () => {
    choose(EVERYTHING);
    setGroup("");
  };
  const isFiltered = group !== "" || Object.values(chosen).some((value) => value !== "");
  return (
    <>
      <ViewHead title="Logs" polls={[log.page, config]}>
        <Checkbox
          label="Capture events"
          checked={wanted ?? isCapturing}
          disabled={!config.data || switching.isRunning}
          onChange={(value) => void capture(value)}
        />
        <Deleting onDeleted={log.startAgain} />
      </ViewHead>
      <Problem error={switching.error} />
      <Card>
        <Filters key={chosen.session} chosen={chosen} onChange={choose} />
      </Card>
      <Loaded poll={log.page} service="log">
        {({ unreachableNodes, droppedEvents }) => (
          <>
            {unreachableNodes.length > 0 && (
              <Notice tone="warn">
                Missing are the events of node {unreachableNodes.join(", node ")}, which did not
                answer.
              </Notice>
            )}
            {droppedEvents > 0n && (
              <Notice>
                {counted(droppedEvents, "event")} came faster than the disks could take them, and
                were not logged.
              </Notice>
            )}
            {log.entries.length > 0 ? (
              <Events log={log} />
            ) : (
              <Card>
                {isFiltered ? (
                  <Empty title="No event matches">
                    {isCapturing ? "New ones appear here by themselves." : "Capture is off."}{" "}
                    <Button look="plain" onClick={showAll}>
                      Show all events
                    </Button>
                  </Empty>
                ) : isCapturing || !config.data ? (
                  <Empty title="No events yet">
                    Add a turn or search for something, and it appears here.
                  </Empty>
                ) : (
                  <Empty title="Nothing is captured">
                    With “Capture events”, all nodes log the calls of clients, the stages of
                    enrichment and the questions to models, with their full texts.
                  </Empty>
                )}
              </Card>
            )}
          </>
        )}
      </Loaded>
    </>
  );
}

const STATUS_TONES: Partial<Record<DebugStatus, Tone>> = {
  [DebugStatus.OK]: "good",
  [DebugStatus.ERROR]: "bad",
};

/** The list stands still while somebody reads it: while it has the focus, or is scrolled. */
function Events({ log }: { log: Log }) {
  const [opened, setOpened] = useState<DebugEvent>();
  const [held, setHeld] = useState<Entry[]>();
  const hold = () => setHeld((held) => held ?? log.entries);
  const shown = held ?? log.entries;
  const waiting = held ? log.entries.findIndex(({ id }) => id === held[0]?.id) : 0;
  const isFull = log.entries.length === MOST_EVENTS;
  return (
    <div onFocus={hold} onWheel={hold}>
      <Card
        title={isFull ? `The newest ${count(MOST_EVENTS)} events` : counted(shown.length, "event")}
        actions={
          waiting !== 0 && (
            <Button look="primary" onClick={() => setHeld(undefined)}>
              Show {waiting > 0 ? counted(waiting, "new event") : "the new events"}
            </Button>
          )
        }
      >
        <Table
          name="logs.events"
          label="Events"
          rows={shown}
          rowKey={({ id }) => id}
          columns={[
            {
              label: "Time",
              value: ({ event }) => event.tsUs,
              show: ({ event }) => (
                <>
                  {instant(event.tsUs).split(" ")[1]}
                  <div className="weak small nowrap">
                    {instant(event.tsUs).split(" ")[0]} · node {String(event.nodeId)}
                  </div>
                </>
              ),
            },
            {
              label: "Event",
              value: ({ event }) => event.title,
              show: ({ event }) => (
                <>
                  <button type="button" className="log-title" onClick={() => setOpened(event)}>
                    {event.title}
                  </button>
                  <div className="weak small">
                    {nameOf(DebugCategory, event.category)} · {nameOf(DebugStage, event.stage)}
                  </div>
                  {event.error && <div className="log-error">{event.error}</div>}
                </>
              ),
            },
            {
              label: "Group",
              value: ({ event }) => event.groupId,
              show: ({ event }) => (
                <div className="log-group">
                  {event.groupId}
                  <div className="weak small">{event.sessionId}</div>
                </div>
              ),
            },
            {
              label: "Took",
              value: ({ event }) => event.durationUs,
              show: ({ event }) => microseconds(event.durationUs),
              isNumber: true,
            },
            {
              label: "Status",
              value: ({ event }) => event.status,
              show: ({ event }) => (
                <Badge tone={STATUS_TONES[event.status] ?? "neutral"}>
                  {nameOf(DebugStatus, event.status)}
                </Badge>
              ),
            },
          ]}
        />
        {log.readOlder && (
          <div className="row">
            <Button
              disabled={log.readOlder.isRunning}
              onClick={async () => (await log.readOlder!.run()) && setHeld(undefined)}
            >
              Older events
            </Button>
            <Problem error={log.readOlder.error} />
          </div>
        )}
        {isFull && (
          <p className="weak small">Choose a group, a session or a stage to see what was before.</p>
        )}
        {opened && <EventDialog event={opened} onClose={() => setOpened(undefined)} />}
      </Card>
    </div>
  );
}
