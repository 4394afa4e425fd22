// Numbers with their units, and times, as people read them.

type Amount = number | bigint;

const whole = new Intl.NumberFormat("en-US");
const short = new Intl.NumberFormat("en-US", { maximumFractionDigits: 1 });
const fine = new Intl.NumberFormat("en-US", { maximumSignificantDigits: 3 });

export const count = (value: Amount): string => whole.format(value);

/** "1 node", "3 nodes" */
export function counted(value: Amount, one: string, many = `${one}s`): string {
  return `${count(value)} ${Number(value) === 1 ? one : many}`;
}

const names = new Intl.ListFormat("en-US");

/** "Node 1", "Nodes 1 and 2" */
export function listed(one: string, numbers: Amount[]): string {
  return `${one}${numbers.length === 1 ? "" : "s"} ${names.format(numbers.map(String))}`;
}

export function bytes(value: Amount): string {
  const units = ["B", "KiB", "MiB", "GiB", "TiB", "PiB"];
  let size = Number(value);
  let unit = 0;
  for (; size >= 1024 && unit < units.length - 1; ++unit) size /= 1024;
  return `${short.format(size)} ${units[unit]}`;
}

export function milliseconds(value: Amount): string {
  const ms = Number(value);
  if (ms > 0 && ms < 1) return `${fine.format(ms * 1000)} µs`;
  if (ms < 1000) return `${fine.format(ms)} ms`;
  if (ms < 60_000) return `${short.format(ms / 1000)} s`;
  return duration(ms / 1000);
}

export const microseconds = (value: Amount): string => milliseconds(Number(value) / 1000);

/** "2 d 3 h", from seconds */
export function duration(value: Amount): string {
  let rest = Math.round(Number(value));
  if (rest === 0) return "0 s";
  const parts: string[] = [];
  for (const [unit, size] of [
    ["d", 86400],
    ["h", 3600],
    ["min", 60],
    ["s", 1],
  ] as const) {
    const amount = Math.floor(rest / size);
    rest -= amount * size;
    if (amount > 0) parts.push(`${amount} ${unit}`);
  }
  return parts.slice(0, 2).join(" ");
}

/** "12/s", and "3/min" of what is rare */
export function rate(perSecond: number): string {
  if (perSecond >= 1 || perSecond === 0) return `${short.format(perSecond)}/s`;
  return `${fine.format(perSecond * 60)}/min`;
}

export const percent = (share: number): string => `${short.format(100 * share)} %`;

export const ratio = (value: number): string => fine.format(value);

export function microUsd(value: Amount): string {
  const dollars = Number(value) / 1e6;
  const digits = dollars > 0 && dollars < 1 ? 4 : 2;
  return `$${dollars.toLocaleString("en-US", { minimumFractionDigits: digits, maximumFractionDigits: digits })}`;
}

const clock = new Intl.DateTimeFormat("sv-SE", {
  dateStyle: "short",
  timeStyle: "medium",
});

const DAY_US = 86_400_000_000n;

function clockTime(us: bigint): string {
  const date = new Date(Number(us / 1000n));
  // Callers may store any number, and a date reaches only so far.
  return isNaN(date.getTime()) ? `${us} µs` : clock.format(date);
}

/**
 * "2026-12-27 02:14:05" in the browser's time zone, from microseconds since 1970. A day is stored as its
 * midnight in UTC, and is the same day everywhere: "2026-12-27".
 */
export function time(us: bigint): string {
  if (us === 0n) return "never";
  const day = new Date(Number(us / 1000n));
  const isDay = us % DAY_US === 0n && !isNaN(day.getTime());
  return isDay ? day.toISOString().replace(/T.*/, "") : clockTime(us);
}

/** To the millisecond. */
export function instant(us: bigint): string {
  return `${clockTime(us)}.${String((us / 1000n) % 1000n).padStart(3, "0")}`;
}

/** "3 min ago" */
export function ago(us: bigint): string {
  if (us === 0n) return "never";
  const seconds = Math.max(0, Date.now() / 1000 - Number(us / 1_000_000n));
  return seconds < 1 ? "just now" : `${duration(seconds).split(" ").slice(0, 2).join(" ")} ago`;
}

export function hex(value: Uint8Array): string {
  return Array.from(value, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** 16 bytes, with hyphens */
export function uuid(value: Uint8Array): string {
  return hex(value).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}

/** "12 rows on 2 shards", of what was deleted */
export function wiped(reply: {
  deletedCounts: Record<string, bigint>;
  shardsWiped: number;
}): string {
  const rows = Object.values(reply.deletedCounts).reduce((sum, rows) => sum + rows, 0n);
  return `${counted(rows, "row")} on ${counted(reply.shardsWiped, "shard")}`;
}

/** "ENRICH_MODE_FULL" of an enumeration as "full" */
export function enumName(names: Record<number, string>, value: number): string {
  return names[value]?.toLowerCase().replaceAll("_", " ") ?? String(value);
}
