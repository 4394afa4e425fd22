// Scripts to start from.

export const SAMPLES = [
  {
    label: "What is known",
    script: `MATCH (n:Entity {group_id: $group_id})
WHERE n.superseded_by IS NULL
RETURN n.name AS name, n.summary AS summary, n.created_at AS since
ORDER BY name
LIMIT 100`,
  },
  {
    label: "Facts",
    script: `MATCH (a:Entity {group_id: $group_id})-[fact]->(b:Entity)
RETURN a.name AS who, fact.fact AS fact, b.name AS whom, fact.valid_at AS since, fact.invalid_at AS until
ORDER BY who
LIMIT 100`,
  },
  {
    label: "What is no longer true",
    script: `MATCH (:Entity {group_id: $group_id})-[fact]->(:Entity)
WHERE fact.invalid_at IS NOT NULL
RETURN fact, fact.invalid_at AS until
ORDER BY until DESC
LIMIT 100`,
  },
  {
    label: "The best connected",
    script: `MATCH (n:Entity {group_id: $group_id})-[fact]-(:Entity)
RETURN n, count(fact) AS links
ORDER BY links DESC
LIMIT 20`,
  },
  {
    label: "Nodes and what links them",
    script: `MATCH path = (:Entity {group_id: $group_id})-[*1..2]->(:Entity)
RETURN path
LIMIT 20`,
  },
];

/** Reads the chosen group, or else all groups. */
export function sampleFor(group: string, { script }: { script: string }): string {
  return group ? script : script.replaceAll(" {group_id: $group_id}", "");
}
