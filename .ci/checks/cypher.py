"""The examples of docs/cypher.md, as a client sees their answers."""

import json
import re

import grpc

from harness import REPOSITORY, Node, check, expect, read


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
