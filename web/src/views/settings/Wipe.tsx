import { useState } from "react";
import { useGroup } from "../../app/GroupChooser";
import { admin } from "../../client/clients";
import { useAction } from "../../client/live";
import { ConfirmByTyping } from "../../ui/dialog";
import { wiped } from "../../ui/format";
import { Button, TextField } from "../../ui/form";
import { Card, Notice } from "../../ui/parts";

const ALL = "WIPE ALL";

export function Wipe() {
  const [chosen] = useGroup();
  const [group, setGroup] = useState(chosen);
  const [asked, setAsked] = useState<{ groupId: string }>();
  const [outcome, setOutcome] = useState<string>();
  const wiping = useAction(async () => {
    const { groupId } = asked!;
    const reply = await admin.wipeNamespace({ groupId, confirm: true });
    const whose = groupId ? `Group ${groupId} is gone` : "All groups are gone";
    setOutcome(`${whose}: ${wiped(reply)}.`);
  });
  const ask = (groupId: string) => {
    setOutcome(undefined);
    setAsked({ groupId });
  };
  return (
    <Card title="Delete memory">
      <p className="weak">
        All that a group has said and all that was learned from it, on every node. Nothing brings it
        back.
      </p>
      <div className="row end">
        <TextField label="Group to delete" value={group} onChange={setGroup} />
        <Button look="danger" disabled={!group.trim()} onClick={() => ask(group.trim())}>
          Delete this group
        </Button>
        <Button look="danger" onClick={() => ask("")}>
          Delete all groups
        </Button>
      </div>
      {outcome && <Notice tone="good">{outcome}</Notice>}
      {asked && (
        <ConfirmByTyping
          title={asked.groupId ? `Delete the group ${asked.groupId}?` : "Delete all groups?"}
          words={asked.groupId || ALL}
          button="Delete"
          action={wiping}
          onClose={() => setAsked(undefined)}
        >
          This deletes{" "}
          {asked.groupId ? `all memory of ${asked.groupId}` : "ALL groups on every owner shard"}. It
          cannot be undone.
        </ConfirmByTyping>
      )}
    </Card>
  );
}
