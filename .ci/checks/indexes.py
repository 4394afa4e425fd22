"""What people store is found by its words and by its meaning, also after a crash."""

import contextlib
import glob
import itertools
import random
import threading
import traceback
import uuid

import grpc

from faults import PATIENCE, Caller
from harness import Cluster, Node, check, eventually, expect, groups_on, struct, values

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


GROUPS = list(itertools.islice(groups_on(1, 3), 3))
PEOPLE = 7000  # enough for a search by meaning to go through the graph
BY_WORDS = {
    **{index: f"CALL db.index.fulltext.queryNodes('{index}', $text, {{limit: 10000}})"
              " YIELD node, score RETURN node.uuid, score"
       for index in ("node_name_and_summary", "episode_content")},
    "edge_name_and_fact": "CALL db.index.fulltext.queryRelationships('edge_name_and_fact', $text,"
                          " {limit: 10000}) YIELD relationship AS fact, score"
                          " RETURN fact.uuid, score"}
NEW = ("MERGE (n {uuid: row.uuid}) SET n:Entity, n.group_id = row.group, n.name = row.text"
       " WITH n, row CALL db.create.setNodeVectorProperty(n, 'name_embedding', row.vector)")
CHANGES = [
    NEW,
    "MATCH (n {uuid: row.uuid}) SET n.name = row.text, n.content = row.text",
    "MATCH (n {uuid: row.uuid}) SET n.group_id = row.group",
    "MATCH (n {uuid: row.uuid}) SET n:Episodic",
    # CREATE with the uuid of an existing node replaces that node and its labels.
    "CREATE (:Episodic {uuid: row.uuid, group_id: row.group, content: row.text})",
    "MATCH (n {uuid: row.uuid}), (m {uuid: row.other}) MERGE (n)-[fact:RELATES_TO"
    " {uuid: row.fact}]->(m) SET fact.fact = row.text, fact.group_id = row.group",
    "MATCH ()-[fact {uuid: row.fact}]->() DELETE fact",
    "MATCH (n {uuid: row.uuid}) DETACH DELETE n",
]


class Writers:
    """They change whatever there is and search all nodes, until they are stopped."""

    def __init__(self, cluster):
        self.caller = Caller(cluster)
        self.is_over = False
        self.rounds = 0
        self.failure = None
        self.threads = [threading.Thread(target=self.work, args=[random.Random(number)], daemon=True)
                        for number in range(4)]
        for thread in self.threads:
            thread.start()

    def work(self, draw):
        try:
            while not self.is_over:
                self.write(draw.choice(CHANGES), [drawn_row(draw, draw.randrange(PEOPLE))
                                                  for _ in range(draw.choice([1, 10, 100]))])
                with contextlib.suppress(grpc.RpcError):
                    draw.choice(self.caller.nodes).ExecuteCypher(
                        query=draw.choice([*BY_WORDS.values()]),
                        params=struct(text=draw.choice(WORDS[:4])))
                self.rounds += 1
        except Exception:
            self.failure = traceback.format_exc()

    def write(self, script, rows, **params):
        assert not self.failure, self.failure
        return self.caller.call("ExecuteCypher", query=f"UNWIND $rows AS row {script}",
                                params=struct(rows=rows, group_id=GROUPS[0], **params))

    def stop(self):
        self.is_over = True
        for thread in self.threads:
            thread.join()
        assert not self.failure, self.failure


def drawn_row(draw, number):
    length = draw.choice([16] * 50 + [0, 1, 8])
    return {"uuid": str(uuid.UUID(int=number)), "fact": str(uuid.UUID(int=PEOPLE + number)),
            "other": str(uuid.UUID(int=draw.randrange(PEOPLE))), "group": draw.choice(GROUPS),
            "text": " ".join(draw.choices(WORDS, k=draw.randint(1, 6))),
            "vector": [draw.gauss(0, 1) for _ in range(length)]}


@check
def whatever_is_written_meanwhile_is_found_as_after_a_restart():
    draw = random.Random(1)
    wanted = [[draw.gauss(0, 1) for _ in range(16)] for _ in range(50)]

    # Reads that name no group, or several, are answered from the node's own copy.
    def best_hits(client, groups, query="", **retriever):
        """From the best for the index on: the search itself also goes by what else it knows."""
        results = client.Search(group_ids=groups, query=query, limit=30, recipe={
            "retrievers": [retriever], "explain": True}).results
        return [hit.uuid for hit in sorted(results, key=lambda hit: -sum(
            part.score for part in hit.components if part.source.startswith("rrf:")))]

    def by_words(client):
        words = WORDS[:4]
        found = {(index, word): values(client.ExecuteCypher(query=script, params=struct(text=word)))
                 for index, script in BY_WORDS.items() for word in words}
        for word in words:
            found["two groups", word] = best_hits(client, GROUPS[:2], word, kind="BM25",
                                                  index="node_name_and_summary")
        return found

    def share_by_meaning(client):
        """Of the exact ten best."""
        found = 0
        for vector in wanted:
            best = values(client.ExecuteCypher(query=SEARCHES["similar"].replace(":Entity", ""),
                                               params=struct(vector=vector)))[:10]
            hits = best_hits(client, [], kind="COSINE", query_vector=vector)[:10]
            found += len({uuid for uuid, _ in best} & set(hits))
        return found / 10 / len(wanted)

    with Cluster(3) as cluster:
        writers = Writers(cluster)
        for start in range(0, PEOPLE, 500):
            rows = [drawn_row(draw, number) for number in range(start, start + 500)]
            eventually(lambda: writers.write(NEW, rows), PATIENCE)

        # One node misses more than the others keep of the log, so it needs a snapshot.
        def images(node):
            return set(glob.glob(f"{node.data_dir}/dod-raft/snapshots/1-*"))

        def write_long(label, text):
            for number in range(27):
                writers.write(f"CREATE (:{label} {{uuid: row, group_id: $group_id, content: $text}})",
                              [str(uuid.UUID(int=3 * PEOPLE + number))], text=text)

        lost = cluster.nodes[writers.caller.leader - 1]
        others = [node for node in cluster.nodes if node is not lost]
        before = {node: images(node) for node in cluster.nodes}
        lost.kill()
        while not all(images(node) - before[node] for node in others):
            write_long("Bulk", draw.randbytes(5).hex() * 50_000)
        lost.start()
        eventually(lambda: images(lost) - before[lost], PATIENCE)
        # So many words that the indexes are rebuilt from all documents instead of row by row.
        write_long("Episodic", " ".join(map(str, range(10_000, 100_000))))
        rounds = writers.rounds
        eventually(lambda: writers.failure or writers.rounds >= rounds + 100, PATIENCE)
        writers.stop()

        eventually(lambda: writers.write("CREATE (:Last {uuid: row, group_id: $group_id})",
                                         [str(uuid.uuid4())]), PATIENCE)

        def has_everything(node):
            with contextlib.suppress(grpc.RpcError):
                return values(node.client.ExecuteCypher(query="MATCH (last:Last) RETURN last.uuid"))

        for node in cluster.nodes:
            eventually(lambda: has_everything(node), PATIENCE)
        found = {node: by_words(node.client) for node in cluster.nodes}
        for node in cluster.nodes:
            share = share_by_meaning(node.client)
            assert share >= 0.99, f"{share} of the most similar are found"
            node.kill()
            node.start()
            eventually(lambda: has_everything(node), PATIENCE)
            for search, hits in by_words(node.client).items():
                expect((search, found[node][search]), (search, hits))
