"""The examples of docs/cypher.md, as a client sees their answers."""

import json
import re

import grpc

from kelbrant.v1 import query_pb2

from harness import REPOSITORY, Node, check, expect, read, struct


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
