// Looks up the names of records, of which most answers give only ids.

import { useEffect, useState } from "react";
import { query } from "./clients";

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

/** Without those that are not in the graph, or that the operator may not read. */
export async function namesOf(ids: string[], group: string): Promise<Names> {
  const names = new Map<string, Named>();
  if (ids.length === 0) return names;
  const params = { ids, ...(group ? { group_id: group } : {}) };
  const answers = await Promise.allSettled(
    SCRIPTS.map((script) => query.executeCypher({ query: script, params })),
  );
  for (const answer of answers) {
    if (answer.status === "rejected") continue;
    for (const { values } of answer.value.rows) {
      const [id = "", title = "", detail = "", whose = ""] = values.map(({ kind }) =>
        kind.case === "stringValue" ? kind.value : "",
      );
      const said = values[4]?.kind;
      const saidAt = said?.case === "timestampUs" ? said.value : undefined;
      names.set(id, { title, detail, group: whose, saidAt });
    }
  }
  return names;
}

/** As `namesOf`, for a list that changes. Looks up each id once, since the node counts reads. */
export function useNames(ids: string[], group: string): Names {
  const [names, setNames] = useState<Names>(new Map());
  const [asked] = useState(new Set<string>());
  const missing = ids.filter((id) => !asked.has(id)).join();
  useEffect(() => {
    if (!missing) return;
    const wanted = missing.split(",");
    for (const id of wanted) asked.add(id);
    void namesOf(wanted, group).then((found) => setNames((known) => new Map([...known, ...found])));
  }, [asked, group, missing]);
  return names;
}
