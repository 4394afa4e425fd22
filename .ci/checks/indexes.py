"""What people store is found by its words and by its meaning, also after a crash."""

import random
import uuid

from harness import Node, check, expect, struct

WORDS = "river stone apple tree engine letter harbour winter music garden".split()
SEARCHES = {
    "episodes": "CALL db.index.fulltext.queryNodes('episode_content', 'river apple', {limit: 20})"
                " YIELD node, score RETURN node.uuid, score",
    "all words": "CALL db.index.fulltext.queryNodes('episode_content', 'river AND apple',"
                 " {limit: 100}) YIELD node, score RETURN node.uuid, score",
    "facts": "CALL db.index.fulltext.queryRelationships('edge_name_and_fact', 'harbour',"
             " {limit: 20}) YIELD relationship AS fact, score RETURN fact.uuid, score",
    "similar": "MATCH (n:Entity) WITH n, vector.similarity.cosine(n.name_embedding, $vector)"
               " AS score WHERE score > 0 RETURN n.uuid, score ORDER BY score DESC LIMIT 20",
}


@check
def what_was_stored_is_found_again_after_a_kill():
    draw = random.Random(1)

    def text():
        return " ".join(draw.choices(WORDS, k=6))

    def vector():
        return [draw.uniform(-1, 1) for _ in range(16)]

    def element(**properties):
        return {"uuid": str(uuid.UUID(int=draw.getrandbits(128))), **properties}

    episodes = [element(content=text()) for _ in range(100)]
    people = [element(name=f"Person {number}", vector=vector()) for number in range(100)]
    facts = [element(fact=text(), a=a["uuid"], b=b["uuid"]) for a, b in zip(people, people[1:])]
    wanted = struct(vector=vector())

    def found(client):
        return {name: client.ExecuteCypher(query=script, params=wanted).rows[:]
                for name, script in SEARCHES.items()}

    with Node() as node:
        for script, rows in (
                ("CREATE (:Episodic {uuid: row.uuid, content: row.content, group_id: 'g'})",
                 episodes),
                ("CREATE (:Entity {uuid: row.uuid, name: row.name, group_id: 'g'})", people),
                ("MATCH (n {uuid: row.uuid})"
                 " CALL db.create.setNodeVectorProperty(n, 'name_embedding', row.vector)", people),
                ("MATCH (a {uuid: row.a}), (b {uuid: row.b}) MERGE (a)-[r:RELATES_TO"
                 " {uuid: row.uuid, name: 'KNOWS', fact: row.fact, group_id: 'g'}]->(b)", facts)):
            node.client.ExecuteCypher(query=f"UNWIND $rows AS row {script}",
                                      params=struct(rows=rows))
        before = found(node.client)
        both = [episode for episode in episodes
                if {"river", "apple"} <= set(episode["content"].split())]
        expect({name: len(rows) for name, rows in before.items()},
               {"episodes": 20, "all words": len(both), "facts": 20, "similar": 20})
        for _ in range(2):
            node.kill()
            node.start()
            expect(found(node.client), before)
