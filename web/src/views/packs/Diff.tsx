// What changes from one pack to another.

import {
  PackDiffKind,
  PackManifestChangeKind,
  PackRecordKind,
  type PackDiff,
  type PackFieldChange,
} from "@schema/pack_pb";
import { counted, enumName, uuid } from "../../ui/format";
import { Badge, Empty, Facts, Id, Notice, type Tone } from "../../ui/parts";
import { Table } from "../../ui/table";

const TONES: Partial<Record<PackDiffKind, Tone>> = {
  [PackDiffKind.ADDED]: "good",
  [PackDiffKind.REMOVED]: "bad",
  [PackDiffKind.MODIFIED]: "warn",
};

interface Change {
  kind: PackDiffKind;
  what: string;
  id: string;
  fields: PackFieldChange[];
}

function changesOf(diff: PackDiff): Change[] {
  const records = diff.entries.map((entry) => ({
    kind: entry.kind,
    what: entry.recordKind === PackRecordKind.EDGE ? "relationship" : "node",
    id: uuid(entry.localId),
    fields: entry.fieldChanges,
  }));
  const citations = diff.citationChanges.map((change) => ({
    kind: change.kind,
    what: "citation",
    id: uuid(change.localId),
    fields: change.fieldChanges,
  }));
  const evidence = diff.evidenceChanges.map((change) => ({
    kind: change.kind,
    what: "evidence",
    id: uuid(change.localId),
    fields: [],
  }));
  return [...records, ...citations, ...evidence];
}

const FIELDS = {
  label: "Fields",
  show: ({ fields }: Change) =>
    fields.map((field) => <Field key={field.fieldPath} change={field} />),
};

export function Diff({ diff }: { diff: PackDiff }) {
  const changes = changesOf(diff);
  const amount = (kind: PackDiffKind) => changes.filter((change) => change.kind === kind).length;
  return (
    <>
      {diff.warnings.map((warning) => (
        <Notice key={warning.code} tone="warn">
          {warning.detail || warning.code}
        </Notice>
      ))}
      {diff.truncated && (
        <Notice tone="warn">
          There is more than is listed here, and warnings may be missing, too.
        </Notice>
      )}
      {diff.manifestChanges.length > 0 && (
        <Facts
          of={diff.manifestChanges.map((change) => [
            enumName(PackManifestChangeKind, change.kind),
            `${change.beforeValue || "none"} → ${change.afterValue || "none"}`,
          ])}
        />
      )}
      <p>
        {counted(amount(PackDiffKind.ADDED), "record")} added, {amount(PackDiffKind.MODIFIED)}{" "}
        changed, {amount(PackDiffKind.REMOVED)} removed.
      </p>
      <Table
        label="Changes"
        rows={changes}
        rowKey={(change) => `${change.what} ${change.id} ${change.kind}`}
        empty={<Empty title="Both packs hold the same records" />}
        columns={[
          {
            label: "Change",
            value: (change) => enumName(PackDiffKind, change.kind),
            show: (change) => (
              <Badge tone={TONES[change.kind] ?? "neutral"}>
                {enumName(PackDiffKind, change.kind)}
              </Badge>
            ),
          },
          {
            label: "Record",
            value: (change) => `${change.what} ${change.id}`,
            show: (change) => (
              <span className="nowrap">
                {change.what} <Id length={8}>{change.id}</Id>
              </span>
            ),
          },
          ...(changes.some(({ fields }) => fields.length > 0) ? [FIELDS] : []),
        ]}
      />
    </>
  );
}

function Field({ change }: { change: PackFieldChange }) {
  const lines = change.unifiedDiff
    ? change.unifiedDiff.split("\n").filter((line) => /^[ +-]/.test(line))
    : [change.beforeValue && `-${change.beforeValue}`, `+${change.afterValue}`].filter(Boolean);
  return (
    <div className="field-change">
      <span className="weak small">{change.fieldPath}</span>
      <pre>
        {lines.map((line, at) => (
          <span key={at} className={line[0] === "+" ? "added" : line[0] === "-" ? "removed" : ""}>
            {line}
            {"\n"}
          </span>
        ))}
      </pre>
    </div>
  );
}
