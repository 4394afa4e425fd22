import { PackVerificationStatus } from "@schema/pack_pb";
import { useState } from "react";
import { GroupChooser, useGroup } from "../../app/GroupChooser";
import { usePoll } from "../../client/live";
import { access } from "../../client/session";
import { useKept, useStore } from "../../client/store";
import { ago, bytes, count, enumName, ratio } from "../../ui/format";
import { Button } from "../../ui/form";
import { Badge, Card, Empty, Id, Loaded, Notice, ViewHead, type Tone } from "../../ui/parts";
import { Table } from "../../ui/table";
import { Compare, Fork, Install, Mount, Unmount, Update } from "./dialogs";
import { Export } from "./Export";
import "./packs.css";
import { listMounted, titleOf, type Mounted } from "./packs";

/** The dialog that is open, and the pack that it is about. */
interface Open {
  dialog: "install" | "mount" | "export" | "compare" | "update" | "fork" | "unmount";
  cid?: string;
}

export default function Packs() {
  const isOpen = useStore(access).kind === "open";
  const [group] = useGroup();
  const mounted = usePoll(
    5000,
    ({ signal }) => listMounted(group, signal),
    isOpen || !group ? null : group,
  );
  return (
    <>
      <ViewHead title="Packs" polls={isOpen || !group ? [] : [mounted]}>
        {!isOpen && <GroupChooser />}
      </ViewHead>
      {isOpen ? (
        <Card>
          <Empty title="Packs need a custodian">
            A pack carries what one group knows to others, so the node must know who asks for it.
            This one serves everybody. Make the keys with “kelbrant keygen --out keys”, and start it
            with “--custodian-pubkey” and what keys/custodian.pub holds.
          </Empty>
        </Card>
      ) : !group ? (
        <Card>
          <Empty title="Choose a group">
            To see which packs it has mounted, to mount others, and to make one of what it knows.
          </Empty>
        </Card>
      ) : (
        <Loaded poll={mounted} service="pack">
          {(list) => <Mounts key={group} group={group} list={list} onChanged={mounted.refresh} />}
        </Loaded>
      )}
    </>
  );
}

const VERIFIED: Partial<Record<PackVerificationStatus, Tone>> = {
  [PackVerificationStatus.VERIFIED]: "good",
  [PackVerificationStatus.REJECTED]: "bad",
};

const ACTIONS = [
  { dialog: "update", label: "Update", look: "plain" },
  { dialog: "fork", label: "Fork", look: "plain" },
  { dialog: "unmount", label: "Unmount", look: "plain danger" },
] as const;

function Mounts(props: { group: string; list: Mounted[]; onChanged: () => void }) {
  const { group, list } = props;
  // Kept, so that the dialog is there again when a grant for it has been imported.
  const [open, setOpen] = useKept<Open | undefined>("packs.open", undefined);
  const [outcome, setOutcome] = useState<string>();
  const show = (dialog: Open["dialog"], cid?: string) => {
    setOutcome(undefined);
    setOpen({ dialog, ...(cid && { cid }) });
  };
  const close = () => setOpen(undefined);
  const onDone = (outcome: string) => {
    setOutcome(outcome);
    close();
    props.onChanged();
  };
  const dialog = { group, onDone, onClose: close };
  const chosen = list.find(({ cid }) => cid === open?.cid);
  return (
    <>
      {outcome && <Notice tone="good">{outcome}</Notice>}
      <Card
        title={`Mounted in ${group}`}
        actions={
          <>
            <Button onClick={() => show("install")}>Install</Button>
            <Button onClick={() => show("mount")}>Mount</Button>
            <Button onClick={() => show("compare")}>Compare</Button>
            <Button onClick={() => show("export")}>Export</Button>
          </>
        }
      >
        <Table
          name="packs.mounted"
          label="Mounted packs"
          rows={list}
          rowKey={({ cid }) => cid}
          sort="Pack"
          empty={
            <Empty title="No pack is mounted">
              Install one from its URL and mount it, to have searches find what others know. Or
              export what this group knows, for others.
            </Empty>
          }
          columns={[
            {
              label: "Pack",
              value: ({ pack, cid }) => titleOf(pack, cid),
              show: ({ pack, cid }) => (
                <>
                  <div>{titleOf(pack, cid)}</div>
                  <Id>{cid}</Id>
                </>
              ),
            },
            {
              label: "From",
              value: ({ pack }) => pack?.authorDids[0] ?? "",
              show: ({ pack }) =>
                pack ? (
                  <>
                    <Badge tone={VERIFIED[pack.verification] ?? "warn"}>
                      {enumName(PackVerificationStatus, pack.verification)}
                    </Badge>
                    {pack.authorDids.map((did) => (
                      <div key={did}>
                        <Id length={16}>{did}</Id>
                      </div>
                    ))}
                    <div className="weak small">{pack.spdxLicense || "no licence"}</div>
                  </>
                ) : (
                  <Badge tone="warn">not ready</Badge>
                ),
            },
            {
              label: "Records",
              value: ({ pack }) => pack?.recordCount ?? 0n,
              show: ({ pack }) =>
                pack && (
                  <>
                    {count(pack.recordCount)}
                    <div className="weak small">{bytes(pack.uncompressedBytes)}</div>
                  </>
                ),
              isNumber: true,
            },
            {
              label: "Mounted",
              value: ({ mount }) => mount.mountedAtUs,
              show: ({ mount }) => (
                <>
                  <span className="nowrap">{ago(mount.mountedAtUs)}</span>
                  <div className="weak small">
                    weight {ratio(mount.trustWeight)}
                    {mount.allowProcedures && ", with procedures"}
                  </div>
                </>
              ),
            },
            {
              label: "Actions",
              isNumber: true,
              show: ({ pack, cid }) => (
                <div className="pack-actions">
                  {ACTIONS.map(({ dialog, label, look }) => (
                    <Button
                      key={dialog}
                      look={look}
                      aria-label={`${label} ${titleOf(pack, cid)}`}
                      onClick={() => show(dialog, cid)}
                    >
                      {label}
                    </Button>
                  ))}
                </div>
              ),
            },
          ]}
        />
      </Card>
      {open?.dialog === "install" && <Install {...dialog} />}
      {open?.dialog === "mount" && <Mount {...dialog} />}
      {open?.dialog === "export" && <Export group={group} onClose={close} />}
      {open?.dialog === "compare" && <Compare {...dialog} base={list[0]?.cid ?? ""} />}
      {chosen && open?.dialog === "update" && <Update {...dialog} mounted={chosen} />}
      {chosen && open?.dialog === "fork" && <Fork {...dialog} mounted={chosen} />}
      {chosen && open?.dialog === "unmount" && <Unmount {...dialog} mounted={chosen} />}
    </>
  );
}
