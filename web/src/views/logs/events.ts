// The newest events of all nodes. A stream tells of new ones at once; a page that is read now and then
// brings what came before, and what the stream has missed while the node was away.

import type { MessageInitShape } from "@bufbuild/protobuf";
import type { DebugEvent, GetLogsResponse, LogFilterSchema } from "@schema/debug_log_pb";
import { useCallback, useEffect, useRef, useState } from "react";
import { logs, quietly } from "../../client/clients";
import { live, useAction, usePoll, type Action, type Poll } from "../../client/live";
import { useStore } from "../../client/store";
import { uuid } from "../../ui/format";

export type Filter = MessageInitShape<typeof LogFilterSchema>;

export const MOST_EVENTS = 2000;
const PAGE = 500;
const LONGEST_WAIT = 10_000;

export interface Entry {
  id: string;
  event: DebugEvent;
}

interface Listing {
  key: string;
  entries: Entry[];
  /** Where older events begin; empty if there are none, or no room for them. */
  cursor?: Uint8Array;
}

function newestFirst({ event: a }: Entry, { event: b }: Entry): number {
  const by = (one: bigint, other: bigint) => (one > other ? -1 : one < other ? 1 : 0);
  return by(a.tsUs, b.tsUs) || by(a.nodeId, b.nodeId) || by(a.seq, b.seq);
}

function withEvents(entries: Entry[], events: DebugEvent[]): Entry[] {
  const known = new Set(entries.map(({ id }) => id));
  const added = events
    .map((event) => ({ id: uuid(event.eventId), event }))
    .filter(({ id }) => !known.has(id) && known.add(id));
  if (added.length === 0) return entries;
  return [...entries, ...added].sort(newestFirst).slice(0, MOST_EVENTS);
}

/** `cursor` is where events older than all of these begin, if that is known. */
function extended({ key, entries }: Listing, events: DebugEvent[], cursor?: Uint8Array): Listing {
  const all = withEvents(entries, events);
  const next = all.length === MOST_EVENTS ? new Uint8Array() : cursor;
  return { key, entries: all, ...(next && { cursor: next }) };
}

/** If more events came than the page holds, the list begins anew with it, and so has no gap. */
function withNewest(last: Listing, { events, nextCursor }: GetLogsResponse): Listing {
  const end = events.at(-1);
  const isGap =
    end && nextCursor.length > 0 && !last.entries.some(({ id }) => id === uuid(end.eventId));
  if (!isGap) return extended(last, events, last.cursor ?? nextCursor);
  const entries = last.entries.filter(({ event }) => event.tsUs > end.tsUs);
  return extended({ ...last, entries }, events, nextCursor);
}

export interface Log {
  entries: Entry[];
  page: Poll<GetLogsResponse>;
  /** Nothing if there are no older events. */
  readOlder: Action<[]> | undefined;
  /** After events were deleted. */
  startAgain: () => void;
}

export function useLog(filter: Filter): Log {
  const isLive = useStore(live);
  const [round, setRound] = useState(0);
  const key = JSON.stringify([filter, round]);
  const [listing, setListing] = useState<Listing>({ key, entries: [] });
  const current = listing.key === key ? listing : { key, entries: [] };

  const page = usePoll(5000, (options) => logs.getLogs({ filter, limit: PAGE }, options), key);
  const { data, refresh } = page;

  const change = useCallback(
    (make: (last: Listing) => Listing) =>
      setListing((last) => make(last.key === key ? last : { key, entries: [] })),
    [key],
  );

  useEffect(() => {
    if (data) change((last) => withNewest(last, data));
  }, [data, change]);

  const latestFilter = useRef(filter);
  latestFilter.current = filter;
  useEffect(() => {
    if (!isLive) return;
    const ended = new AbortController();
    const { signal } = ended;
    let arrived: DebugEvent[] = [];
    let frame = 0;

    const draw = () => {
      frame = 0;
      const events = arrived;
      arrived = [];
      change((last) => extended(last, events, last.cursor));
    };
    const follow = async () => {
      const stream = logs.streamLogs({ filter: latestFilter.current }, { ...quietly(), signal });
      for await (const { item } of stream) {
        if (item.case === "warning") refresh(); // the page says which nodes are missing
        if (item.case !== "event") continue;
        arrived.push(item.value);
        // While the page is hidden, `draw` is not called, so drop old events here.
        if (arrived.length > 2 * MOST_EVENTS) arrived = arrived.slice(-MOST_EVENTS);
        frame ||= requestAnimationFrame(draw);
      }
    };
    void (async () => {
      for (let wait = 500; !signal.aborted; wait = Math.min(2 * wait, LONGEST_WAIT)) {
        const start = Date.now();
        // The error is ignored, since the next poll of the page meets and shows it, too.
        await follow().catch(() => {});
        if (Date.now() - start > LONGEST_WAIT) wait = 500;
        await new Promise((resume) => setTimeout(resume, wait));
        if (!signal.aborted) refresh();
      }
    })();
    return () => {
      ended.abort();
      cancelAnimationFrame(frame);
    };
  }, [isLive, change, refresh]);

  const reading = useAction(async () => {
    const older = await logs.getLogs({ filter, limit: PAGE, cursor: current.cursor! });
    change((last) => extended(last, older.events, older.nextCursor));
  });
  return {
    entries: current.entries,
    page,
    readOlder: current.cursor?.length ? reading : undefined,
    startAgain: () => setRound(round + 1),
  };
}
