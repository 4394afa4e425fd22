// Truncates or clears the logs of all nodes.

import type { ClearLogsResponse, TruncateLogsResponse } from "@schema/debug_log_pb";
import { useState } from "react";
import { logs } from "../../client/clients";
import { useAction } from "../../client/live";
import { ConfirmByTyping, Dialog } from "../../ui/dialog";
import { counted } from "../../ui/format";
import { Button, TextField } from "../../ui/form";
import { Notice, Problem } from "../../ui/parts";

export function Deleting({ onDeleted }: { onDeleted: () => void }) {
  const [asked, setAsked] = useState<"truncate" | "clear">();
  const [keep, setKeep] = useState("1000");
  const [outcome, setOutcome] = useState<TruncateLogsResponse | ClearLogsResponse>();
  const finish = (deleted: TruncateLogsResponse | ClearLogsResponse) => {
    setOutcome(deleted);
    onDeleted();
  };
  const deleting = useAction(async (keepLast?: bigint) =>
    finish(await (keepLast === undefined ? logs.clearLogs({}) : logs.truncateLogs({ keepLast }))),
  );
  const isNumber = /^\d{1,18}$/.test(keep);
  const close = () => setAsked(undefined);
  const truncate = async () => {
    if (isNumber && !deleting.isRunning && (await deleting.run(BigInt(keep)))) close();
  };
  const deleted = Object.values(outcome?.deletedPerNode ?? {}).reduce((sum, one) => sum + one, 0n);
  return (
    <>
      <Button onClick={() => setAsked("truncate")}>Truncate</Button>
      <Button look="danger" onClick={() => setAsked("clear")}>
        Clear
      </Button>
      {/* Also if the dialog was closed before it failed. */}
      {!asked && <Problem error={deleting.error} />}
      {outcome && (
        <Dialog title="Deleted" onClose={() => setOutcome(undefined)}>
          <Notice tone={outcome.failedNodes.length > 0 ? "warn" : "good"}>
            {counted(deleted, "event")} deleted.
            {outcome.failedNodes.length > 0 &&
              ` Still there are those of node ${outcome.failedNodes.join(", node ")}, which did not answer.`}
          </Notice>
        </Dialog>
      )}
      {asked === "truncate" && (
        <Dialog
          title="Truncate the logs?"
          onClose={close}
          onSubmit={() => void truncate()}
          isRunning={deleting.isRunning}
          actions={
            <Button look="danger" type="submit" disabled={!isNumber || deleting.isRunning}>
              Delete older events
            </Button>
          }
        >
          <TextField
            label="Keep the newest N events per node:"
            inputMode="numeric"
            value={keep}
            onChange={setKeep}
            problem={isNumber ? undefined : "a whole number"}
            autoFocus
          />
          <Problem error={deleting.error} />
        </Dialog>
      )}
      {asked === "clear" && (
        <ConfirmByTyping
          title="Clear the logs?"
          words="DELETE"
          button="Clear"
          action={deleting}
          onClose={close}
        >
          This deletes ALL debug logs on EVERY node.
        </ConfirmByTyping>
      )}
    </>
  );
}
