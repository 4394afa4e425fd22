// Values and where they come from, as people read them.

import type { Setting } from "@schema/settings_pb";
import { bytes, duration, microseconds, milliseconds } from "../../ui/format";

export const SCOPES: Record<string, string> = {
  cluster_wide: "for the whole cluster",
  node_local_runtime: "on this node, until it restarts",
  node_local_startup: "on this node, set when it starts",
  compile_time: "built in",
};

export function sourceOf({ source, envVar }: Setting): string {
  switch (source) {
    case "flag":
      return "from a flag";
    case "env":
      return `from ${envVar}`;
    case "cluster_override":
      return "set for the cluster";
    case "node_override":
      return "set on this node";
    default:
      return source;
  }
}

const IN_OTHER_UNITS: Record<string, (value: number) => string> = {
  duration_us: microseconds,
  duration_ms: milliseconds,
  duration_secs: duration,
  bytes,
};

/** "86400 s (1 d)" */
export function readable({ unit, valueType }: Setting, value: string): string {
  if (value === "") return "not set";
  const plain = unit ? `${value} ${unit}` : value;
  const other = IN_OTHER_UNITS[valueType]?.(Number(value));
  const isNew = other && Number(value) > 0 && other.replace(/,/g, "") !== plain;
  return isNew ? `${plain} (${other})` : plain;
}
