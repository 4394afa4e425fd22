// Looks up the names of records, of which most answers give only ids.

import { ConnectError } from "@connectrpc/connect";
import { useEffect, useState } from "react";
import { query } from "./clients";
import { usePoll } from "./live";

export interface Named {
  /** Its name, its fact, or what was said. */
  title: string;
  detail: string;
  group: string;
  /** Of a turn: when it was said, in microseconds since 1970. */
  saidAt: bigint | undefined;
}

export type Names = ReadonlyMap<string, Named>;

const SCRIPTS = [
  "UNWIND $ids AS id MATCH (n {uuid: id}) RETURN id, n.name AS title, n.summary AS detail, n.group_id AS whose, n.valid_at AS said",
  "UNWIND $ids AS id MATCH ()-[r {uuid: id}]->() RETURN id, r.fact AS title, r.name AS detail, r.group_id AS whose",
];

export interface Found {
  names: Names;
  /** Why some could not be looked up. */
  hidden?: ConnectError;
}

/** What is not in the graph has no name. */
export async function namesOf(ids: string[], group: string): Promise<Found> {
  const names = new Map<string, Named>();
  if (ids.length === 0) return { names };
  const params = { ids, ...(group ? { group_id: group } : {}) };
  const answers = await Promise.allSettled(
    SCRIPTS.map((script) => query.executeCypher({ query: script, params })),
  );
  let hidden: ConnectError | undefined;
  for (const answer of answers) {
    if (answer.status === "rejected") {
      hidden = ConnectError.from(answer.reason);
      continue;
    }
    for (const { values } of answer.value.rows) {
      const [id = "", title = "", detail = "", whose = ""] = values.map(({ kind }) =>
        kind.case === "stringValue" ? kind.value : "",
      );
      const said = values[4]?.kind;
      const saidAt = said?.case === "timestampUs" ? said.value : undefined;
      names.set(id, { title, detail, group: whose, saidAt });
    }
  }
  return { names, ...(hidden && { hidden }) };
}

/** As `namesOf`, for a list that changes. It asks until each id has a name, and then no more, since the
 * node counts reads. */
export function useNames(ids: string[], group: string): Found {
  const [names, setNames] = useState<Names>(new Map());
  const missing = ids.filter((id) => !names.has(id));
  const { data } = usePoll(
    5000,
    () => namesOf(missing, group),
    missing.length > 0 ? [group, ...missing].join("\n") : null,
  );
  useEffect(() => {
    if (data?.names.size) setNames((known) => new Map([...known, ...data.names]));
  }, [data]);
  return { names, ...(data?.hidden && { hidden: data.hidden }) };
}
