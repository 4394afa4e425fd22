"""What one caller may ask of a node without harm to the others."""

import resource
import time
from concurrent.futures import ThreadPoolExecutor

import grpc
from kelbrant.v1 import query_pb2

from harness import Node, check, expect, struct

MANY = 100_000


def listed(item, count=MANY):
    return ", ".join(item.format(i) for i in range(count))


def any_of(test, doublings):
    for _ in range(doublings):
        test = f"({test} OR {test})"
    return test


# `s` has 32 MiB of equal letters, and `h` half of it: `h + 'b'` is the worst text to search for.
DOUBLED = "UNWIND ['aa'] AS h" + " WITH h + h AS h" * 23 + " WITH h, h + h AS s"

# Scripts that would run for minutes without limits.
ENDLESS = {
    "a search in a text": f"{DOUBLED} RETURN s CONTAINS (h + 'b')",
    "a split": f"{DOUBLED} RETURN size(split(s, h + 'b'))",
    "many looks at one text": f"{DOUBLED} RETURN {listed('size(s) AS c{}')}",
    "operators on one text": f"{DOUBLED} RETURN 1{' + size(s)' * 4000}",
    "copies of one text": f"{DOUBLED} WITH {listed('s AS c{}')} RETURN 1",
    "sort keys": f"UNWIND [1, 2] AS x RETURN {listed('x + {0} AS c{0}', 60_000)}, count(*) "
                 f"ORDER BY {listed('x + {}', 60_000)}",
    "sorted rows": "UNWIND $xs AS x UNWIND $xs AS y UNWIND $xs[..30] AS z RETURN x, y ORDER BY y, -x, z",
    "list comprehensions": f"UNWIND [1] AS x RETURN {listed('[y IN [x] | y]', 2 * MANY)}",
    "map entries": f"UNWIND $xs AS x RETURN {{{', '.join(f'k{i}: x' for i in range(3 * MANY, 0, -1))}}}",
    "labels": f"MATCH (n) SET n{''.join(f':L{i}' for i in range(2 * MANY))}",
    "properties": f"MATCH (n) CREATE ({{uuid: n.uuid, {', '.join(f'k{i}: 1' for i in range(3 * MANY, 0, -1))}}})",
    "rows": "MATCH (n) UNWIND $xs AS x UNWIND $xs AS y UNWIND $xs AS z SET n.x = x",
    "the plan of a test": f"MATCH (a){'-[]->()' * 4900}-[]->(z) WHERE {any_of('z.x = 1', 17)} RETURN z",
}


def processor_seconds(node):
    with open(f"/proc/{node.process.pid}/stat") as stat:
        times = stat.read().rpartition(")")[2].split()[11:13]
    return sum(map(int, times)) / 100


def work_after(node):
    """The processor time that the node takes from now on until it rests."""
    before = last = processor_seconds(node)
    while True:
        time.sleep(0.3)
        now = processor_seconds(node)
        if now - last < 0.03:
            return now - before
        assert now - before < 10, "the node goes on working"
        last = now


@check
def no_script_outlives_its_caller():
    with Node() as node:
        node.client.ExecuteCypher(query="CREATE (:Entity {uuid: '00000000-0000-0000-0000-000000000001'})")
        execute = node.client.channel.unary_unary("/kelbrant.v1.QueryService/ExecuteCypher",
                                                  query_pb2.CypherRequest.SerializeToString)
        late = {}
        for name, script in ENDLESS.items():
            for patience in (0.5, 2):
                request = query_pb2.CypherRequest(query=script, params=struct(xs=list(range(300))))
                outcome = "OK"
                try:
                    execute(request, timeout=patience)
                except grpc.RpcError as error:
                    outcome = f"{error.code()} {error.details()[:100]}"
                took = work_after(node)
                print(f"{name}, {patience} s: {took:.2f} s more; {outcome}")
                if took > 1:
                    late[name] = took
        expect(late, {})


@check
def large_scripts_do_not_end_a_node():
    size = 4_000_000
    kinds = [f"RETURN {'1,' * (size // 2)}1", f"UNWIND [{'[],' * (size // 3)}1] AS x RETURN x",
             f"MATCH (n) SET {'n:A,' * (size // 4)}n:A", f"RETURN '{'a' * size}'"]
    with Node(KELBRANT_MEMORY_BUDGET_BYTES=str(1 << 30)) as node:
        # The limit is relative, since the stacks of the threads already take much address space.
        with open(f"/proc/{node.process.pid}/status") as status:
            taken = next(int(line.split()[1]) << 10 for line in status if line.startswith("VmData"))
        limit = taken + (1 << 30)
        resource.prlimit(node.process.pid, resource.RLIMIT_DATA, (limit, limit))

        def run(script):
            try:
                node.client.ExecuteCypher(query=script)
            except grpc.RpcError as error:
                return error.code()
        with ThreadPoolExecutor(24) as callers:
            outcomes = set(callers.map(run, 6 * kinds))
        assert node.is_running(), "the node has ended"
        assert grpc.StatusCode.RESOURCE_EXHAUSTED in outcomes, outcomes


@check
def a_search_by_words_has_a_most_of_terms():
    with Node() as node:
        quoted = '"' + "-".join(f"word{i}" for i in range(300_000)) + '"'
        try:
            node.client.ExecuteCypher(
                query="CALL db.index.fulltext.queryNodes('episode_content', $text, {limit: 3})",
                params=struct(text=quoted))
            code = None
        except grpc.RpcError as error:
            code = error.code()
        expect(code, grpc.StatusCode.INVALID_ARGUMENT)
