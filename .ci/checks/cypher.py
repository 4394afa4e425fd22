"""The examples of docs/cypher.md, as a client sees their answers."""

import json
import re
from concurrent.futures import ThreadPoolExecutor
from uuid import UUID

import grpc

from kelbrant.v1 import query_pb2

from harness import REPOSITORY, Node, check, expect, group_on, read, struct, values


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
    lines = [reply.columns] if reply.columns else []
    lines += [map(shown, row.values) for row in reply.rows]
    return "\n".join(map(" | ".join, lines)) or "done"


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
def a_repeated_write_is_done_once_and_answered_alike():
    with Node() as node:
        def write(script, request_id, **params):
            return values(node.client.ExecuteCypher(query=script, request_id=request_id,
                                                    params=struct(group_id="g", **params)))

        create = "CREATE (:Entity {uuid: $uuid, group_id: $group_id, c: 0})"
        for _ in range(2):  # the same loader, before and after a wipe
            node.client.WipeNamespace(group_id="g", confirm=True)
            write(create, b"load", uuid=str(UUID(int=1)))
            for _ in range(3):
                expect(write("MATCH (n:Entity) SET n.c = n.c + 1 RETURN n.c", b"count"), [[1]])
                expect(write("MATCH (n:Entity) WHERE n.c = 1 SET n.c = 5 RETURN n.c", b"swap"), [[5]])
        late = "MATCH (n:Entity) WHERE n.c = 7 SET n.c = 8 RETURN n.c"
        expect(write(late, b"late"), [])
        write("MATCH (n:Entity) SET n.c = 7", b"")
        expect(write(late, b"late"), [])

        long = "MATCH (n:Entity) SET n.text = $text RETURN n.text"
        text = "x" * 20_000
        expect(write(long, b"long", text=text), [[text]])
        for script, request_id, refusal in (
                ("MATCH (n:Entity) SET n.c = 0", b"count", grpc.StatusCode.FAILED_PRECONDITION),
                (long, b"long", grpc.StatusCode.ALREADY_EXISTS)):
            try:
                write(script, request_id, text=text)
                assert False, f"{request_id} was taken for a new request"
            except grpc.RpcError as error:
                expect(error.code(), refusal)

        uuids = [str(UUID(int=number)) for number in range(2, 10_002)]
        write("UNWIND $uuids AS uuid CREATE (:Old {uuid: uuid, c: 0})", b"", uuids=uuids)
        execute = node.client.channel.unary_unary("/kelbrant.v1.QueryService/ExecuteCypher",
                                                  query_pb2.CypherRequest.SerializeToString)
        for change in ("SET n.c = n.c + 1", "DELETE n"):
            script = query_pb2.CypherRequest(
                query=f"MATCH (n:Old) CALL (n) {{ {change} }} IN TRANSACTIONS OF 50 ROWS",
                request_id=change.encode())
            for timeout in (0.1, 60):
                try:
                    execute(script, timeout=timeout)
                except grpc.RpcError as error:
                    expect((error.code(), timeout), (grpc.StatusCode.DEADLINE_EXCEEDED, 0.1))
            left = write("MATCH (n:Old) RETURN n.c, count(n) AS nodes", b"")
            expect(left, [[1, 10_000]] if change.startswith("SET") else [])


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
        # Fewer turns would mean that the script had blocked them.
        assert turns > 5, turns
        expect(answer(node, "MATCH (n:Entity) WHERE n.turns > 0 RETURN n.turns"),
               f"n.turns\n{turns}")
        expect(answer(node, "MATCH (n:Entity) WHERE n.q = 1 RETURN count(n) AS n"), "n\n196")


@check
def a_search_by_words_finds_the_best_of_all_shards():
    with Node("--owner-shards", "3") as node:
        for number in range(9):
            # BM25 ranks longer texts lower.
            node.client.ExecuteCypher(
                query="CREATE (:Episodic {uuid: $uuid, content: $content, group_id: $group_id})",
                params=struct(uuid=str(UUID(int=number)), group_id=group_on(number % 3 + 1, 3),
                              content="apple" + " pie" * number))
        search = "CALL db.index.fulltext.queryNodes('episode_content', 'apple', {limit: 4}) YIELD node "
        sizes = search + "RETURN size(node.content) AS size"
        expect(answer(node, sizes), "size\n5\n9\n13\n17")
        expect(answer(node, sizes + " ORDER BY size DESC LIMIT 2"), "size\n17\n13")
        # Each shard counts four.
        assert "cannot be merged" in answer(node, search + "RETURN count(node)")
