// The small parts that every view is made of. README.md beside src/ shows them at work.

import type { ConnectError } from "@connectrpc/connect";
import { useId, useState, type ReactNode } from "react";
import { explain } from "../client/explain";
import { live, type Poll } from "../client/live";
import { signIn, wanting } from "../client/session";
import { useStore } from "../client/store";
import { Button } from "./form";

export type Tone = "good" | "warn" | "bad" | "accent" | "neutral";

// Each state has a sign, too, for people who cannot tell the colours apart.
const SIGNS: Record<Tone, string> = { good: "✓", warn: "▲", bad: "✕", accent: "●", neutral: "○" };

export function Badge({ tone = "neutral", children }: { tone?: Tone; children: ReactNode }) {
  return (
    <span className={`badge ${tone}`}>
      <span aria-hidden>{SIGNS[tone]}</span>
      {children}
    </span>
  );
}

export function Card(props: { title?: ReactNode; actions?: ReactNode; children?: ReactNode }) {
  const id = useId();
  return (
    <section className="card" aria-labelledby={props.title ? id : undefined}>
      {props.title && (
        <header>
          <h2 id={id}>{props.title}</h2>
          {props.actions && <div className="row">{props.actions}</div>}
        </header>
      )}
      <div className="card-body">{props.children}</div>
    </section>
  );
}

export function Stats({ children }: { children: ReactNode }) {
  return <dl className="stats">{children}</dl>;
}

export function Stat(props: { label: string; value: ReactNode; note?: ReactNode }) {
  return (
    <div className="stat">
      <dt>{props.label}</dt>
      <dd>{props.value}</dd>
      {props.note && <dd className="weak small">{props.note}</dd>}
    </div>
  );
}

/** Names with their values, one below the other. */
export function Facts({ of }: { of: [name: string, value: ReactNode][] }) {
  return (
    <dl className="facts">
      {of.map(([name, value]) => [
        <dt key={name}>{name}</dt>,
        <dd key={name + " value"}>{value}</dd>,
      ])}
    </dl>
  );
}

export function Notice({ tone = "neutral", children }: { tone?: Tone; children: ReactNode }) {
  return (
    <div className={`notice ${tone}`} role={tone === "bad" ? "alert" : "status"}>
      {children}
    </div>
  );
}

/**
 * Why something did not work, and how to get the right to it. Nothing without an error. `hides` names
 * what is missing from a view that works otherwise.
 */
export function Problem({ error, hides }: { error: ConnectError | undefined; hides?: string }) {
  const wanted = error && wanting.get(error);
  return (
    error && (
      <Notice tone={hides ? "warn" : "bad"}>
        {hides && `${hides} cannot be shown: `}
        {explain(error)}
        {wanted && (
          <div className="notice-action">
            <Button onClick={() => signIn.set(wanted)}>Import a grant</Button>
          </div>
        )}
      </Notice>
    )
  );
}

/** What to do next where there is nothing yet. */
export function Empty({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <div className="empty">
      <strong>{title}</strong>
      {children && <div>{children}</div>}
    </div>
  );
}

/** The head of a view: its name, whether its data is fresh, and what can be chosen. */
export function ViewHead(props: { title: string; polls?: Poll<unknown>[]; children?: ReactNode }) {
  const isLive = useStore(live);
  const polls = props.polls ?? [];
  const failed = polls.find((poll) => poll.error && poll.data);
  const isWaiting = polls.some((poll) => !poll.data && !poll.error);
  return (
    <div className="stack">
      <div className="row spread">
        <div className="row">
          <h1>{props.title}</h1>
          {polls.some((poll) => poll.error) ? (
            <Badge tone="bad">Error</Badge>
          ) : !isLive ? (
            <Badge>Paused</Badge>
          ) : isWaiting ? (
            <Badge>Loading</Badge>
          ) : (
            polls.length > 0 && <Badge tone="good">Up to date</Badge>
          )}
        </div>
        {props.children && <div className="row end">{props.children}</div>}
      </div>
      <Problem error={failed?.error} />
    </div>
  );
}

/** Shows a poll's data, or why there is none. */
export function Loaded<T>(props: {
  poll: Poll<T>;
  service?: string;
  children: (data: T) => ReactNode;
}) {
  const { data, error } = props.poll;
  if (data !== undefined) return props.children(data);
  if (!error) return <Empty title="Loading…" />;
  if (wanting.has(error)) return <Problem error={error} />;
  return (
    <Notice tone="bad">
      Could not reach the {props.service ?? "inspect"} service: {explain(error)}
    </Notice>
  );
}

/** A share, from 0 to 1, with its figure. */
export function Bar({ share, children }: { share: number; children: ReactNode }) {
  const width = `${100 * Math.min(1, Math.max(0, share))}%`;
  return (
    <span className="bar">
      <span aria-hidden>
        <span style={{ width }} />
      </span>
      <span>{children}</span>
    </span>
  );
}

/** The course of a figure. */
export function Sparkline({ values, label }: { values: number[]; label: string }) {
  const [width, height] = [120, 24];
  const most = Math.max(...values, 1);
  const points = values.map((value, at) => {
    const x = values.length > 1 ? (at * width) / (values.length - 1) : width;
    return `${x.toFixed(1)},${(height - 1 - (value / most) * (height - 2)).toFixed(1)}`;
  });
  return (
    <svg className="sparkline" width={width} height={height} role="img" aria-label={label}>
      <polyline points={points.join(" ")} fill="none" stroke="currentColor" strokeWidth="1.5" />
    </svg>
  );
}

/** Works without `navigator.clipboard`, which plain HTTP does not offer. */
async function copy(text: string): Promise<boolean> {
  if (navigator.clipboard) {
    return navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    );
  }
  const area = document.createElement("textarea");
  area.value = text;
  // Inside an open dialog nothing else can have the focus.
  const focused = document.activeElement as HTMLElement | null;
  (focused?.closest("dialog") ?? document.body).append(area);
  area.select();
  const isCopied = document.execCommand("copy");
  area.remove();
  focused?.focus();
  return isCopied;
}

export function CopyButton({ text, label = "Copy" }: { text: string; label?: string }) {
  const [outcome, setOutcome] = useState<string>();
  const onClick = async () => {
    setOutcome((await copy(text)) ? "Copied" : "Copying failed");
    setTimeout(() => setOutcome(undefined), 1500);
  };
  return (
    <button type="button" className="button" onClick={onClick}>
      <span aria-live="polite">{outcome ?? label}</span>
    </button>
  );
}

function CopySign() {
  return (
    <svg width="12" height="12" viewBox="0 0 12 12" fill="none" stroke="currentColor" aria-hidden>
      <rect x="1" y="1" width="7" height="7" rx="1" />
      <path d="M10.5 4v5.5a1 1 0 0 1-1 1H4" />
    </svg>
  );
}

/** An id, shortened if it is long, with a button that copies all of it. */
export function Id({ children: id, length = 12 }: { children: string; length?: number }) {
  const [isCopied, setCopied] = useState(false);
  const isShort = id.length <= length + 4;
  const onClick = async () => {
    setCopied(await copy(id));
    setTimeout(() => setCopied(false), 1500);
  };
  return (
    <span className="copyable">
      <span className="mono" title={id}>
        {isShort ? id : `${id.slice(0, length)}…`}
      </span>
      <button type="button" onClick={onClick} aria-label={`Copy ${id}`} title="Copy">
        {isCopied ? "✓" : <CopySign />}
      </button>
    </span>
  );
}
