// What can be done with packs, one dialog for each. They keep what was typed while the operator goes to
// import a grant.

import type { InstalledPack, PackDiff, PackUpdatePreview } from "@schema/pack_pb";
import { useRef, useState } from "react";
import { forGroup, packs } from "../../client/clients";
import { useAction } from "../../client/live";
import { packCidText } from "../../client/packCid";
import { useKept } from "../../client/store";
import { Dialog } from "../../ui/dialog";
import { counted } from "../../ui/format";
import { Button, Checkbox, TextField } from "../../ui/form";
import { Id, Notice, Problem } from "../../ui/parts";
import { Diff } from "./Diff";
import { newOperation, readCid, titleOf, type Mounted } from "./packs";

interface Props {
  group: string;
  /** With what the group has now. */
  onDone: (outcome: string) => void;
  onClose: () => void;
}

function CidField(props: {
  label: string;
  hint?: string;
  value: string;
  onChange: (value: string) => void;
}) {
  return (
    <TextField
      {...props}
      problem={readCid(props.value).problem}
      className="mono"
      placeholder="b…"
    />
  );
}

export function Install({ group, onClose }: Props) {
  const [form, setForm] = useKept("packs.install", { url: "", cid: "" });
  const [installed, setInstalled] = useState<InstalledPack>();
  const operationId = useRef(newOperation());
  const expected = readCid(form.cid);
  const installing = useAction(async () => {
    const pack = await packs.installPackFromUrl({
      url: form.url.trim(),
      expectedPackCid: expected.cid ?? new Uint8Array(),
      recipientGroupId: group,
      operationId: operationId.current,
    });
    setInstalled(pack);
  });
  const isReady = form.url.trim() !== "" && !expected.problem && !installing.isRunning;
  if (installed) {
    return (
      <Dialog title={`${titleOf(installed, "")} is installed`} onClose={onClose}>
        <p>
          It answers nobody until a group has mounted it. Whoever wants to needs its CID:{" "}
          <Id length={20}>{packCidText(installed.packCid)}</Id>
        </p>
      </Dialog>
    );
  }
  return (
    <Dialog
      title="Install a pack"
      onClose={onClose}
      onSubmit={() => isReady && void installing.run()}
      actions={
        <Button look="primary" type="submit" disabled={!isReady}>
          {installing.isRunning ? "Installing…" : "Install"}
        </Button>
      }
    >
      <TextField
        label="URL"
        type="url"
        value={form.url}
        onChange={(url) => setForm({ ...form, url })}
        placeholder="https://…/home.radizezur"
        hint="The node downloads it, over https and from public addresses only. All who may read the pack see this URL."
        autoFocus
      />
      <CidField
        label="CID, if you know it"
        value={form.cid}
        onChange={(cid) => setForm({ ...form, cid })}
        hint="Any other pack is then refused."
      />
      <Problem error={installing.error} />
    </Dialog>
  );
}

export function Mount({ group, onDone, onClose }: Props) {
  const [form, setForm] = useKept("packs.mount", { cid: "", weight: "0.65", procedures: false });
  const { cid } = readCid(form.cid);
  const weight = Number(form.weight);
  const isWeight = form.weight.trim() !== "" && weight >= 0 && weight <= 1;
  const mounting = useAction(() =>
    packs.mountPack({
      groupId: group,
      packCid: cid!,
      trustWeight: weight,
      allowProcedures: form.procedures,
      operationId: newOperation(),
    }),
  );
  const isReady = cid && isWeight && !mounting.isRunning;
  const mount = async () => {
    if (!isReady || !(await mounting.run())) return;
    setForm({ ...form, cid: "" });
    onDone(`The pack is mounted: searches in ${group} find what it knows.`);
  };
  return (
    <Dialog
      title={`Mount a pack into ${group}`}
      onClose={onClose}
      onSubmit={() => void mount()}
      actions={
        <Button look="primary" type="submit" disabled={!isReady}>
          Mount
        </Button>
      }
    >
      <CidField
        label="CID"
        value={form.cid}
        onChange={(cid) => setForm({ ...form, cid })}
        hint="Of a pack that is installed in this cluster."
      />
      <TextField
        label="Weight"
        inputMode="decimal"
        value={form.weight}
        onChange={(weight) => setForm({ ...form, weight })}
        problem={isWeight ? undefined : "a weight is a number from 0 to 1"}
        hint="How much its results count beside the group's own, from 0 to 1."
      />
      <Checkbox
        label="The group may use its procedures, too"
        checked={form.procedures}
        onChange={(procedures) => setForm({ ...form, procedures })}
      />
      <Problem error={mounting.error} />
    </Dialog>
  );
}

export function Unmount(props: Props & { mounted: Mounted }) {
  const { group, mounted } = props;
  const title = titleOf(mounted.pack, mounted.cid);
  const unmounting = useAction(() =>
    packs.unmountPack({
      groupId: group,
      packCid: mounted.mount.packCid,
      operationId: newOperation(),
    }),
  );
  const unmount = async () => {
    if (await unmounting.run()) props.onDone(`${title} is no longer mounted.`);
  };
  return (
    <Dialog
      title={`Unmount ${title}?`}
      onClose={props.onClose}
      onSubmit={() => void unmount()}
      actions={
        <Button look="danger" type="submit" disabled={unmounting.isRunning}>
          Unmount
        </Button>
      }
    >
      <p>
        Searches in {group} will no longer find what it knows. It stays installed, and can be
        mounted again by its CID: <Id length={20}>{mounted.cid}</Id>
      </p>
      <Problem error={unmounting.error} />
    </Dialog>
  );
}

/** Shows a preview of an update, which the operator has to confirm. */
export function Update(props: Props & { mounted: Mounted }) {
  const { group, mounted } = props;
  const [target, setTarget] = useKept("packs.update", "");
  const [preview, setPreview] = useState<PackUpdatePreview>();
  const operationId = useRef(newOperation());
  const { cid } = readCid(target);
  const versions = () => ({
    groupId: group,
    currentPackCid: mounted.mount.packCid,
    targetPackCid: cid!,
  });
  const preparing = useAction(async () => {
    setPreview(undefined);
    setPreview(await packs.prepareMountUpdate({ ...versions(), operationId: newOperation() }));
  });
  const confirming = useAction(() => {
    const { previewDigest, confirmationToken } = preview!;
    return packs.confirmMountUpdate({
      ...versions(),
      previewDigest,
      confirmationToken,
      operationId: operationId.current,
    });
  });
  const next = preview && titleOf(preview.targetPack, target);
  const isRunning = preparing.isRunning || confirming.isRunning;
  const submit = async () => {
    if (!cid || isRunning) return;
    if (!preview) return void preparing.run();
    if (!(await confirming.run())) return;
    setTarget("");
    props.onDone(`${group} now has ${next}.`);
  };
  return (
    <Dialog
      title={`Update ${titleOf(mounted.pack, mounted.cid)}`}
      isWide={preview !== undefined}
      onClose={props.onClose}
      onSubmit={() => void submit()}
      actions={
        <Button look="primary" type="submit" disabled={!cid || isRunning}>
          {preview ? `Move to ${next}` : "Show what changes"}
        </Button>
      }
    >
      <CidField
        label="CID of the new version"
        value={target}
        onChange={(target) => {
          setTarget(target);
          setPreview(undefined);
        }}
        hint="It must be installed. A version is a pack of its own."
      />
      <Problem error={preparing.error} />
      {preview?.diff && <Diff diff={preview.diff} />}
      {preview && (
        <p className="weak small">You have five minutes to decide. After that, look again.</p>
      )}
      <Problem error={confirming.error} />
    </Dialog>
  );
}

export function Compare({ group, onClose, base }: Props & { base: string }) {
  const [form, setForm] = useKept("packs.compare", { base: "", target: "" });
  const [diff, setDiff] = useState<PackDiff>();
  const from = form.base || base;
  const [basePackCid, targetPackCid] = [readCid(from).cid, readCid(form.target).cid];
  const comparing = useAction(async () => {
    setDiff(undefined);
    const request = { basePackCid: basePackCid!, targetPackCid: targetPackCid! };
    setDiff(await packs.diffPacks({ ...request, operationId: newOperation() }, forGroup(group)));
  });
  const isReady = basePackCid && targetPackCid && !comparing.isRunning;
  return (
    <Dialog
      title="Compare two packs"
      isWide={diff !== undefined}
      onClose={onClose}
      onSubmit={() => isReady && void comparing.run()}
      actions={
        <Button look="primary" type="submit" disabled={!isReady}>
          Compare
        </Button>
      }
    >
      <CidField label="From" value={from} onChange={(base) => setForm({ ...form, base })} />
      <CidField
        label="To"
        value={form.target}
        onChange={(target) => setForm({ ...form, target })}
        hint="The grant for this names both packs."
      />
      <Problem error={comparing.error} />
      {diff && <Diff diff={diff} />}
    </Dialog>
  );
}

export function Fork(props: Props & { mounted: Mounted }) {
  const { group, mounted } = props;
  const title = titleOf(mounted.pack, mounted.cid);
  // A retry has the same operation id, so that the fork goes on where it stopped.
  const operationId = useRef(newOperation());
  const [copied, setCopied] = useState<bigint>();
  const forking = useAction(async () => {
    const { recordsForked } = await packs.forkPack({
      groupId: group,
      packCid: mounted.mount.packCid,
      selection: { case: "all", value: true },
      operationId: operationId.current,
    });
    setCopied(recordsForked);
  });
  if (copied !== undefined) {
    return (
      <Dialog title={`${group} owns a copy`} onClose={props.onClose}>
        <Notice tone="good">{counted(copied, "record")} copied.</Notice>
        <p>
          They stay when the pack goes. As long as it is mounted, searches find both; unmount it to
          have only the copies.
        </p>
      </Dialog>
    );
  }
  return (
    <Dialog
      title={`Copy ${title} into ${group}?`}
      onClose={props.onClose}
      onSubmit={() => !forking.isRunning && void forking.run()}
      actions={
        <Button look="primary" type="submit" disabled={forking.isRunning}>
          {forking.isRunning ? "Copying…" : "Fork"}
        </Button>
      }
    >
      <p>
        The group gets{" "}
        {mounted.pack ? `all ${counted(mounted.pack.recordCount, "record")}` : "all records"} of the
        pack as memory of its own, which it can change and keep.
      </p>
      <Problem error={forking.error} />
    </Dialog>
  );
}
