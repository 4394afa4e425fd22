// Makes a file of what a group knows. Others can install it once its author has signed it.

import { PackContentCategory } from "@schema/pack_pb";
import { useState } from "react";
import { forGroup, fromLeader, packs } from "../../client/clients";
import { useAction } from "../../client/live";
import { packCidText } from "../../client/packCid";
import { useKept } from "../../client/store";
import { Dialog } from "../../ui/dialog";
import { bytes } from "../../ui/format";
import { Button, Checkbox, TextField } from "../../ui/form";
import { Facts, Id, Problem } from "../../ui/parts";
import { newOperation } from "./packs";

const CONTENT = [
  { category: PackContentCategory.ENTITY_TOPIC, label: "Entities" },
  { category: PackContentCategory.FACT_EDGE, label: "Facts" },
  { category: PackContentCategory.COMMUNITY_SUMMARY, label: "Summaries of communities" },
  { category: PackContentCategory.PROCEDURE, label: "Procedures" },
  { category: PackContentCategory.REVIEW_GUIDE, label: "Reviews" },
  { category: PackContentCategory.STRUCTURAL_EDGE, label: "What belongs together" },
];

// A pack file ends with its CID and a number of 4 bytes.
const CID_FROM_END: [number, number] = [-40, -4];

interface File {
  name: string;
  size: number;
  cid: string;
}

function save(file: Blob, name: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(file);
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}

export function Export({ group, onClose }: { group: string; onClose: () => void }) {
  const [form, setForm] = useKept("packs.export", {
    title: "",
    version: "1.0.0",
    licence: "",
    authors: "",
    topic: "",
    categories: [PackContentCategory.ENTITY_TOPIC, PackContentCategory.FACT_EDGE],
  });
  const [received, setReceived] = useState(0);
  const [saved, setSaved] = useState<File>();
  const exporting = useAction(async () => {
    const parts: Uint8Array<ArrayBuffer>[] = [];
    let size = 0;
    const request = {
      sourceGroupId: group,
      topicQuery: form.topic.trim(),
      contentCategories: form.categories,
      operationId: newOperation(),
      manifestMetadata: {
        title: form.title.trim(),
        semanticVersion: form.version.trim(),
        spdxLicense: form.licence.trim(),
        authorDids: form.authors.split(/[\s,]+/).filter(Boolean),
        createdAtUs: BigInt(Date.now()) * 1000n,
      },
    };
    const chunks = fromLeader((headers) =>
      packs.exportPack(request, { ...forGroup(group), headers }),
    );
    for await (const chunk of chunks) {
      parts.push(new Uint8Array(chunk.bytes));
      size += chunk.bytes.length;
      setReceived(size);
    }
    const file = new Blob(parts);
    const cid = new Uint8Array(await file.slice(...CID_FROM_END).arrayBuffer());
    const name = `${form.title.trim().replace(/[^\p{L}\p{N}]+/gu, "-")}-${form.version.trim()}.radizezur`;
    save(file, name);
    setSaved({ name, size, cid: packCidText(cid) });
  });
  const isReady = form.categories.length > 0 && !exporting.isRunning;

  if (saved) {
    return (
      <Dialog title="Exported" onClose={onClose}>
        <Facts
          of={[
            ["File", saved.name],
            ["Size", bytes(saved.size)],
            ["CID", <Id length={20}>{saved.cid}</Id>],
          ]}
        />
        <p>
          Nodes install only what one of its authors has signed. With the key of yours, in the
          folder of Kelbrant&rsquo;s sources:
        </p>
        <pre className="code">python3 examples/pack.py sign {saved.name}</pre>
      </Dialog>
    );
  }
  return (
    <Dialog
      title={`Export what ${group} knows`}
      onClose={onClose}
      onSubmit={() => isReady && void exporting.run()}
      actions={
        <Button look="primary" type="submit" disabled={!isReady}>
          {exporting.isRunning ? `Exporting… ${bytes(received)}` : "Export"}
        </Button>
      }
    >
      <div className="pack-form">
        <TextField
          label="Title"
          value={form.title}
          onChange={(title) => setForm({ ...form, title })}
          autoFocus
          required
        />
        <TextField
          label="Version"
          value={form.version}
          onChange={(version) => setForm({ ...form, version })}
          required
        />
        <TextField
          label="Licence"
          value={form.licence}
          onChange={(licence) => setForm({ ...form, licence })}
          hint="Such as CC0-1.0 or MIT"
          required
        />
      </div>
      <TextField
        label="Authors"
        value={form.authors}
        onChange={(authors) => setForm({ ...form, authors })}
        placeholder="did:key:…"
        required
        hint="One of them must sign the file. “kelbrant keygen --identity” makes a key and prints its did:key."
      />
      <fieldset className="pack-content">
        <legend>Content</legend>
        {CONTENT.map(({ category, label }) => (
          <Checkbox
            key={category}
            label={label}
            checked={form.categories.includes(category)}
            onChange={(isWanted) => {
              const others = form.categories.filter((other) => other !== category);
              setForm({ ...form, categories: isWanted ? [...others, category] : others });
            }}
          />
        ))}
      </fieldset>
      <TextField
        label="Only about"
        value={form.topic}
        onChange={(topic) => setForm({ ...form, topic })}
        hint="Words that the records hold; empty for all."
      />
      <Problem error={exporting.error} />
    </Dialog>
  );
}
