"""Searches as agents make them, before and after a crash."""

import uuid

from harness import Node, check, expect, struct


def name(number):
    return str(uuid.UUID(int=number))


@check
def searches_find_the_same_after_a_kill():
    groups = {"group_ids": ["g"]}
    words = {"kind": "BM25", "index": "node_name_and_summary"}
    vector = {"kind": "COSINE", "query_vector": [1, 0.1]}
    walk = {"kind": "BFS", "seed_uuids": [name(1)], "depth": 2}
    spread = {"kind": "PPR", "seed_uuids": [name(1)]}
    recipes = [words], [vector], [walk], [spread], [words, vector, walk, spread]

    # A whole node learns from its searches, and ranks the next one by that.
    with Node("--minimal") as node:
        node.client.ExecuteCypher(
            query="CREATE (:Entity {uuid: $a, group_id: 'g', name: 'Ada'})"
                  "-[:RELATES_TO {uuid: $ab, group_id: 'g', fact: 'x'}]->"
                  "(:Entity {uuid: $b, group_id: 'g', name: 'Acme engines'})"
                  "-[:RELATES_TO {uuid: $bc, group_id: 'g', fact: 'x'}]->"
                  "(:Entity {uuid: $c, group_id: 'g', name: 'Paris engines'})",
            params=struct(a=name(1), b=name(2), c=name(3), ab=name(4), bc=name(5)))
        for number in 1, 2, 3:
            node.client.ExecuteCypher(
                query="MATCH (n {uuid: $uuid}) "
                      "CALL db.create.setNodeVectorProperty(n, 'name_embedding', $vector)",
                params=struct(uuid=name(number), vector=[1, number]))
        # Another tenant has vectors of another length, and more of them.
        node.client.ExecuteCypher(
            query="UNWIND $uuids AS uuid CREATE (n:Entity {uuid: uuid, group_id: 'h', name: 'x'})"
                  " WITH n CALL db.create.setNodeVectorProperty(n, 'name_embedding', [1])",
            params=struct(uuids=[name(number) for number in range(10, 20)]))
        node.client.AddEpisode(group_id="g", session_id="s", content=b"Ada moved. It rains.")

        def rankings():
            return [[(result.uuid, result.score) for result in node.client.Search(
                **groups, query="engines", recipe={"retrievers": recipe}).results]
                for recipe in recipes]

        def others():
            context = node.client.GetMemoryContext(group_id="g", session_id="s", focus_query="Ada",
                                                   brief_mode="BRIEF_MODE_EXTRACTIVE")
            recent = node.client.WhereLeftOff(group_id="g", session_id="s").elements
            rated = node.client.Feedback(**groups, result_uuid=name(1), useful=True)
            return context.brief, [element.uuid for element in recent], rated.applied

        before = rankings(), others()
        expect([[uuid for uuid, _ in ranking] for ranking in before[0][:3]],
               [[name(2), name(3)], [name(1), name(2), name(3)], [name(2), name(3)]])
        expect(len(before[0][3]), 3)
        brief, recent, applied = before[1]
        expect((brief, len(recent), applied), ("Ada moved.", 1, False))
        node.kill()
        node.start()
        expect((rankings(), others()), before)
