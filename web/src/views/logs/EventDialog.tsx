// One event, with the full texts that its node has kept.

import {
  DebugCategory,
  DebugStage,
  type DebugEvent,
  type GetLogEventResponse,
} from "@schema/debug_log_pb";
import { useEffect, useState } from "react";
import { logs } from "../../client/clients";
import { useAction } from "../../client/live";
import { Dialog } from "../../ui/dialog";
import { instant, microseconds, uuid } from "../../ui/format";
import { CopyButton, Facts, Id, Notice, Problem } from "../../ui/parts";
import { nameOf } from "./Filters";

export function EventDialog({ event, onClose }: { event: DebugEvent; onClose: () => void }) {
  const [whole, setWhole] = useState<GetLogEventResponse>();
  const reading = useAction(async () => {
    setWhole(await logs.getLogEvent({ eventId: event.eventId, nodeId: event.nodeId }));
  });
  useEffect(() => {
    if (event.hasFullPayload) void reading.run();
    // Once for each dialog.
  }, []);
  return (
    <Dialog title={event.title} onClose={onClose} isWide>
      {event.error && <Notice tone="bad">{event.error}</Notice>}
      <Facts
        of={[
          ["When", instant(event.tsUs)],
          ["Took", microseconds(event.durationUs)],
          ["Step", `${nameOf(DebugCategory, event.category)}, ${nameOf(DebugStage, event.stage)}`],
          ["Node", String(event.nodeId)],
          ["Group", event.groupId || "none"],
          ["Session", event.sessionId || "none"],
          ["Trace", <Id length={36}>{uuid(event.traceId)}</Id>],
        ]}
      />
      <Problem error={reading.error} />
      {whole?.payloadExpired && (
        <p className="weak">The full texts are no longer kept. This is what they began with.</p>
      )}
      <Text name="Input" text={whole?.inputFull || event.inputSummary} />
      <Text name="Output" text={whole?.outputFull || event.outputSummary} />
      <Text name="Artifact" text={whole?.artifactFull || event.artifactSummary} />
    </Dialog>
  );
}

function readable(text: string): string {
  try {
    return JSON.stringify(JSON.parse(text), null, 2);
  } catch {
    return text; // plain, or cut
  }
}

function Text({ name, text }: { name: string; text: string }) {
  if (text === "") return null;
  return (
    <section className="log-text">
      <div className="row spread">
        <h3>{name}</h3>
        <CopyButton text={text} />
      </div>
      <pre className="code" tabIndex={0} aria-label={name}>
        {readable(text)}
      </pre>
    </section>
  );
}
