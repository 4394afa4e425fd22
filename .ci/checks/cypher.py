"""The examples of docs/cypher.md, as a client sees their answers."""

import json
import re
from concurrent.futures import ThreadPoolExecutor
from uuid import UUID

import grpc

from kelbrant.v1 import query_pb2

from harness import REPOSITORY, Node, check, expect, group_on, read, struct


def shown(value):
    kind = value.WhichOneof("kind")
    if kind == "null_value":
        return "null"
    if kind == "list_value":
        return "[%s]" % ", ".join(map(shown, value.list_value.items))
    if kind == "map_value":
        entries = sorted(value.map_value.entries.items())
        return "{%s}" % ", ".join(f"{key}: {shown(entry)}" for key, entry in entries)
    return json.dumps(getattr(value, kind), ensure_ascii=False)


def answer(node, script):
    try:
        reply = node.client.ExecuteCypher(query=script)
    except grpc.RpcError as error:
        return error.details()
    if not reply.columns:
        return "done"
    rows = [map(shown, row.values) for row in reply.rows]
    return "\n".join(map(" | ".join, [reply.columns, *rows]))


@check
def the_examples_of_the_cypher_page_are_true():
    page = read(f"{REPOSITORY}/docs/cypher.md").decode()
    examples = re.findall(r"```cypher\n(.*?)```\n```\n(.*?)\n```", page, re.DOTALL)
    expect(len(examples), page.count("```cypher"))
    with Node() as node:
        for script, expected in examples:
            expect((script, answer(node, script)), (script, expected))


@check
def a_script_ends_with_its_caller():
    endless = query_pb2.CypherRequest(query="MATCH (n) SET n.x = 1" + " UNWIND $xs AS x" * 9,
                                      params=struct(xs=[1] * 1000))
    with Node() as node:
        answer(node, "CREATE (n:Entity {uuid: '00000000-0000-0000-0000-000000000001', x: 0})")
        execute = node.client.channel.unary_unary("/kelbrant.v1.QueryService/ExecuteCypher",
                                                  query_pb2.CypherRequest.SerializeToString)
        try:
            execute(endless, timeout=1)
        except grpc.RpcError as error:
            expect(error.code(), grpc.StatusCode.DEADLINE_EXCEEDED)
        expect(answer(node, "MATCH (n) SET n.y = 2 RETURN n.x, n.y"), "n.x | n.y\n0 | 2")


@check
def others_write_while_a_script_computes():
    numbers = [{"u": f"00000000-0000-0000-0000-{i:012}", "x": i % 50} for i in range(200)]
    with Node() as node:
        node.client.ExecuteCypher(
            query="UNWIND $rows AS row CREATE (:Entity {uuid: row.u, x: row.x, y: row.x, z: row.x})",
            params=struct(rows=numbers))
        script = ("MATCH (a:Entity), (b:Entity), (c:Entity) WHERE a.x = b.y + 1 AND c.z = 5 "
                  "SET a.q = 1")
        with ThreadPoolExecutor() as pool:
            computes = pool.submit(answer, node, script)
            turns = 0
            while not computes.done():
                node.client.AddEpisode(group_id="other", session_id="s", content=b"hello")
                expect(answer(node, "MERGE (n:Entity {uuid: '00000000-0000-0000-0001-000000000000'}) "
                                    "SET n.turns = coalesce(n.turns, 0) + 1"), "done")
                turns += 1
            expect(computes.result(), "done")
        # Or else they would have waited for it.
        assert turns > 5, turns
        expect(answer(node, "MATCH (n:Entity) WHERE n.turns > 0 RETURN n.turns"),
               f"n.turns\n{turns}")
        expect(answer(node, "MATCH (n:Entity) WHERE n.q = 1 RETURN count(n) AS n"), "n\n196")


@check
def a_search_by_words_finds_the_best_of_all_shards():
    with Node("--owner-shards", "3") as node:
        for number in range(9):
            # The more other words there are, the worse is the hit.
            node.client.ExecuteCypher(
                query="CREATE (:Episodic {uuid: $uuid, content: $content, group_id: $group_id})",
                params=struct(uuid=str(UUID(int=number)), group_id=group_on(number % 3 + 1, 3),
                              content="apple" + " pie" * number))
        search = "CALL db.index.fulltext.queryNodes('episode_content', 'apple', {limit: 4}) YIELD node "
        sizes = search + "RETURN size(node.content) AS size"
        expect(answer(node, sizes), "size\n5\n9\n13\n17")
        expect(answer(node, sizes + " ORDER BY size DESC LIMIT 2"), "size\n17\n13")
