import type { EnrichmentCheckpointInfo } from "@schema/admin_inspect_pb";
import { EnrichMode, EnrichState } from "@schema/records_pb";
import { useState } from "react";
import { useGroup } from "../../app/GroupChooser";
import { inspect } from "../../client/clients";
import { usePoll } from "../../client/live";
import { useNames } from "../../client/names";
import { count, enumName, time, uuid } from "../../ui/format";
import { Button, Select } from "../../ui/form";
import { Badge, Card, Empty, Id, Loaded, Problem } from "../../ui/parts";
import { Table } from "../../ui/table";

const PAGE = 20;

/** Where a page begins: after the last turn of the one before it. */
const FIRST_PAGE = new Uint8Array();

/** What was said in a group, and how far each turn has come on its way into the graph. */
export function Checkpoints({ shards }: { shards: number[] }) {
  const [group] = useGroup();
  const [shard, setShard] = useState("");
  if (!group) {
    return (
      <Card title="Turns on their way into the graph">
        <Empty title="Choose a group">To see how far each of its turns has come.</Empty>
      </Card>
    );
  }
  return (
    <Card
      title={`Turns of ${group} on their way into the graph`}
      actions={
        shards.length > 1 && (
          <Select
            label="Shard"
            value={shard}
            options={[{ value: "", label: "that of the group" }, ...shards.map(String)]}
            onChange={setShard}
          />
        )
      }
    >
      <Pages key={`${shard}\n${group}`} group={group} shard={shard} />
    </Card>
  );
}

function Pages({ group, shard }: { group: string; shard: string }) {
  const [pages, setPages] = useState<Uint8Array[]>([FIRST_PAGE]);
  const pageToken = pages.at(-1)!;
  const page = usePoll(
    5000,
    (options) => {
      const request = { groupId: group, shardId: Number(shard), pageToken, pageSize: PAGE };
      return inspect.listEnrichmentCheckpoints(request, options);
    },
    `${shard}\n${uuid(pageToken)}\n${group}`,
  );
  const { names, hidden } = useNames(
    page.data?.checkpoints.filter(isLearned).map((turn) => uuid(turn.episodeUuid)) ?? [],
    group,
  );
  return (
    <>
      {page.data && <Problem error={page.error} />}
      <Problem error={hidden} hides="What was said" />
      <Loaded poll={page}>
        {({ checkpoints, nextPageToken, shardId, appliedIndex }) => (
          <Table
            label="Turns on their way into the graph"
            rows={checkpoints.toSorted(bySession)}
            rowKey={(turn) => uuid(turn.episodeUuid)}
            empty={
              // An empty later page keeps its buttons, so that one can go back.
              pages.length === 1 && (
                <Empty title={`No turn on shard ${shardId}`}>
                  Every turn that an agent adds to the group is listed here, and stays.
                </Empty>
              )
            }
            columns={[
              {
                label: "Turn",
                show: (turn) => {
                  const id = uuid(turn.episodeUuid);
                  return (
                    <>
                      <div className="excerpt">
                        {names.get(id)?.title ??
                          (!hidden && turn.state !== EnrichState.ENRICHED && (
                            <span className="weak">
                              {isLearned(turn) ? "not in the graph yet" : "in its session alone"}
                            </span>
                          ))}
                      </div>
                      <Id length={8}>{id}</Id>
                    </>
                  );
                },
              },
              { label: "Session", show: (turn) => <Id length={8}>{uuid(turn.sessionUuid)}</Id> },
              { label: "No.", show: (turn) => count(turn.seq), isNumber: true },
              { label: "State", show: (turn) => <State of={turn} /> },
              { label: "Attempts", show: (turn) => count(turn.attempt), isNumber: true },
              { label: "Asked for", show: (turn) => enumName(EnrichMode, turn.enrichMode) },
            ]}
            foot={
              <>
                <span>
                  Shard {shardId}, as of log entry {count(appliedIndex)}
                </span>
                {(pages.length > 1 || nextPageToken.length > 0) && (
                  <span className="row">
                    Page {count(pages.length)}
                    <Button
                      disabled={pages.length === 1}
                      onClick={() => setPages(pages.slice(0, -1))}
                    >
                      Previous
                    </Button>
                    <Button
                      disabled={nextPageToken.length === 0}
                      onClick={() => setPages([...pages, nextPageToken])}
                    >
                      Next
                    </Button>
                  </span>
                )}
              </>
            }
          />
        )}
      </Loaded>
    </>
  );
}

/** Groups turns by session, in order, since the node lists them by their ids. */
function bySession(a: EnrichmentCheckpointInfo, b: EnrichmentCheckpointInfo) {
  return uuid(a.sessionUuid).localeCompare(uuid(b.sessionUuid)) || Number(a.seq - b.seq);
}

/** Whether it ever will be. */
const isLearned = (turn: EnrichmentCheckpointInfo) => turn.enrichMode !== EnrichMode.DISABLED;

function State({ of: turn }: { of: EnrichmentCheckpointInfo }) {
  const tone =
    turn.state === EnrichState.FAILED
      ? "bad"
      : turn.state === EnrichState.ENRICHED
        ? "good"
        : "neutral";
  return (
    <>
      <Badge tone={tone}>
        {isLearned(turn) ? enumName(EnrichState, turn.state) : "not to be learned"}
      </Badge>
      {turn.lastError && <div>{turn.lastError}</div>}
      {turn.state === EnrichState.FAILED && (
        <div className="weak small">given up until ReplayEnrichment is called for it</div>
      )}
      {turn.leaseWorker && (
        <div className="weak small">
          held by {turn.leaseWorker} until {time(turn.leaseExpiresAtUs)}
        </div>
      )}
    </>
  );
}
