import { RerankerKind, RetrieverKind } from "@schema/search_pb";
import { Button, Select, TextField } from "../../ui/form";
import { INDEXES, ORDERS, RETRIEVERS, VECTORS, type Leg, type Order } from "./recipe";

const asOptions = (choices: { kind: number; label: string }[]) =>
  choices.map(({ kind, label }) => ({ value: String(kind), label }));

const asUuids = (text: string) => text.split(/[\s,]+/).filter(Boolean);

export function Legs({ legs, onChange }: { legs: Leg[]; onChange: (legs: Leg[]) => void }) {
  const replace = (at: number, ...by: Leg[]) => onChange(legs.toSpliced(at, 1, ...by));
  return (
    <div className="stack">
      {legs.map((leg, at) => (
        <div key={at} className="leg">
          <Select
            label={`Retriever ${at + 1}`}
            options={asOptions(RETRIEVERS)}
            value={String(leg.kind)}
            onChange={(kind) => replace(at, firstOf(Number(kind)))}
          />
          <LegFields leg={leg} onChange={(changed) => replace(at, changed)} />
          <Button
            look="plain"
            onClick={() => replace(at)}
            aria-label={`Remove retriever ${at + 1}`}
          >
            Remove
          </Button>
        </div>
      ))}
      <div>
        <Button onClick={() => onChange([...legs, firstOf(RetrieverKind.BM25)])}>
          Add a retriever
        </Button>
      </div>
    </div>
  );
}

/** A retriever as it is when its kind has just been chosen. */
function firstOf(kind: RetrieverKind): Leg {
  if (kind === RetrieverKind.BM25) return { kind, index: INDEXES[0]!.value };
  if (kind === RetrieverKind.BFS) return { kind, seedUuids: [], depth: 2 };
  return { kind };
}

function LegFields({ leg, onChange }: { leg: Leg; onChange: (leg: Leg) => void }) {
  const seeds = (
    <TextField
      label="From the nodes"
      placeholder="uuids"
      defaultValue={leg.seedUuids?.join(" ")}
      onChange={(text) => onChange({ ...leg, seedUuids: asUuids(text) })}
    />
  );
  switch (leg.kind) {
    case RetrieverKind.BM25:
      return (
        <Select
          label="In"
          options={INDEXES}
          value={leg.index}
          onChange={(index) => onChange({ ...leg, index })}
        />
      );
    case RetrieverKind.COSINE:
      return (
        <Select
          label="Of"
          options={VECTORS}
          value={String(leg.vkind ?? 0)}
          onChange={(vkind) => onChange({ ...leg, vkind: Number(vkind) })}
        />
      );
    case RetrieverKind.BFS:
      return (
        <>
          {seeds}
          <TextField
            label="Most hops"
            type="number"
            min={1}
            value={leg.depth || ""}
            onChange={(depth) => onChange({ ...leg, depth: Number(depth) })}
          />
        </>
      );
    case RetrieverKind.PPR:
      return seeds;
    case RetrieverKind.PAS:
      return (
        <TextField
          label="Most candidates"
          type="number"
          min={1}
          max={20}
          placeholder="8"
          value={leg.maxInjections || ""}
          onChange={(most) => onChange({ ...leg, maxInjections: Number(most) })}
        />
      );
    default:
      return null;
  }
}

export function OrderFields({
  order,
  onChange,
}: {
  order: Order;
  onChange: (order: Order) => void;
}) {
  return (
    <div className="leg">
      <Select
        label="Put first"
        options={asOptions(ORDERS)}
        value={String(order.kind)}
        onChange={(kind) =>
          onChange(
            Number(kind) === RerankerKind.MMR
              ? { kind: Number(kind), lambda: 0.5 }
              : { kind: Number(kind) },
          )
        }
      />
      {order.kind === RerankerKind.MMR && (
        <TextField
          label="Weight of relevance"
          type="number"
          min={0}
          max={1}
          step={0.1}
          value={order.lambda}
          onChange={(lambda) => onChange({ ...order, lambda: Number(lambda) })}
        />
      )}
      {order.kind === RerankerKind.NODE_DISTANCE && (
        <TextField
          label="The node"
          placeholder="uuid"
          value={order.center ?? ""}
          onChange={(center) => onChange({ ...order, center: center.trim() })}
        />
      )}
    </div>
  );
}
