// Results are ids. This finds out what they are called.

import type { ScoredResult } from "@schema/search_pb";
import { query } from "../../client/clients";

export interface Named {
  /** Its name, or its fact. */
  title: string;
  detail: string;
}

const SCRIPTS = [
  "UNWIND $ids AS id MATCH (n {uuid: id}) RETURN id, n.name AS title, n.summary AS detail",
  "UNWIND $ids AS id MATCH ()-[r {uuid: id}]->() RETURN id, r.fact AS title, r.name AS detail",
];

/** Empty where the operator may search but not read. */
export async function namesOf(results: ScoredResult[], group: string): Promise<Map<string, Named>> {
  const ids = results.map((result) => result.uuid);
  const names = new Map<string, Named>();
  if (ids.length === 0) return names;
  const params = { ids, ...(group ? { group_id: group } : {}) };
  const answers = await Promise.allSettled(
    SCRIPTS.map((script) => query.executeCypher({ query: script, params })),
  );
  for (const answer of answers) {
    if (answer.status === "rejected") continue;
    for (const { values } of answer.value.rows) {
      const [id = "", title = "", detail = ""] = values.map(({ kind }) =>
        kind.case === "stringValue" ? kind.value : "",
      );
      names.set(id, { title, detail });
    }
  }
  return names;
}
