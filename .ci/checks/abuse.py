"""Random requests, well-formed and damaged, to every method of a node. None may end it, block it or
leave it unable to write. The seed is printed; KELBRANT_TEST_SEED repeats the requests, though not
how they meet."""

import math
import os
import random
import time
from concurrent.futures import ThreadPoolExecutor
from uuid import UUID

import grpc
from google.protobuf.descriptor import FieldDescriptor as Field
from kelbrant.v1 import raft_pb2

from harness import Node, check, expect, groups_on
from client import SCHEMAS, message_classes

SECONDS = float(os.environ.get("KELBRANT_ABUSE_SECONDS", 30))
CALLERS = 8
# Methods that stop a node from serving by design, and so are not called.
ON_PURPOSE = {"LeaveCluster"}

TEXTS = ["", "g1", "g2", "s1", "pie", "\0", "é" * 50, "a" * 70_000, "..", "{{ x }}", "$1 OR 1=1", "*",
         "MATCH (n) RETURN n LIMIT 3", "http://127.0.0.1:1/", "did:key:z6Mk", "9" * 400, "(((((", "-1"]
SCRIPTS = ["pie", "MATCH (n)-[r]->(m) RETURN n, r, m LIMIT 9", "MATCH (n) WHERE n.name > 1 SET n.x = [[1]]",
           "MATCH p = (a)-[*1..9]-(b) RETURN length(p), count(*) ORDER BY 1 DESC", "UNWIND range(1, 9) AS x",
           "RETURN 9223372036854775807 + 1, 1 / 0, 0.0 / 0.0, toInteger('9e99'), [1, 2][-3], {a: 1}.b",
           "CREATE (n:Entity {uuid: $group_id, name: 'x'}) RETURN n", "MATCH (n) DETACH DELETE n",
           "RETURN " + "(" * 3000 + "1" + ")" * 3000, "RETURN " + "[" * 500 + "]" * 500]
NUMBERS = {
    Field.CPPTYPE_INT32: (-2**31, -1, 0, 1, 7, 2**31 - 1),
    Field.CPPTYPE_UINT32: (0, 1, 7, 1000, 2**32 - 1),
    Field.CPPTYPE_INT64: (-2**63, -1, 0, 1, 1_700_000_000_000_000, 2**63 - 1),
    Field.CPPTYPE_UINT64: (0, 1, 7, 2**64 - 1),
    Field.CPPTYPE_FLOAT: (0, 0.5, -1, 1e38, math.inf, math.nan),
    Field.CPPTYPE_DOUBLE: (0, 0.5, -1, 1e308, -math.inf, math.nan),
    Field.CPPTYPE_BOOL: (False, True),
}


class Requests:
    def __init__(self, seed, groups, known):
        self.random = random.Random(seed)
        self.groups = groups
        self.known = known  # uuids of records that exist

    def value(self, field):
        usual = {"group_id": self.groups, "group_ids": self.groups, "query": SCRIPTS}.get(field.name)
        if usual and field.type == Field.TYPE_STRING and self.random.random() < 0.8:
            return self.random.choice(usual)
        if field.cpp_type in NUMBERS:
            return self.random.choice(NUMBERS[field.cpp_type])
        if field.cpp_type == Field.CPPTYPE_ENUM:
            return self.random.choice([*field.enum_type.values_by_number, 77])
        if field.type == Field.TYPE_BYTES:
            return self.random.choice([*self.known, b"", b"x" * 16, self.random.randbytes(36),
                                       self.random.randbytes(9_000)])
        return self.random.choice([*(str(UUID(bytes=uuid)) for uuid in self.known), *TEXTS])

    def fill(self, message, depth=0):
        for field in message.DESCRIPTOR.fields:
            if self.random.random() < (0.3 if depth < 3 else 0.8):
                continue
            if field.message_type and field.message_type.GetOptions().map_entry:
                key, value = field.message_type.fields
                entries = getattr(message, field.name)
                if value.message_type:
                    self.fill(entries[self.value(key)], depth + 1)
                else:
                    entries[self.value(key)] = self.value(value)
            elif field.label == Field.LABEL_REPEATED:
                for _ in range(self.random.choice((0, 1, 2, 30))):
                    if field.message_type:
                        self.fill(getattr(message, field.name).add(), depth + 1)
                    else:
                        getattr(message, field.name).append(self.value(field))
                    if depth > 3:
                        break
            elif field.message_type:
                if depth < 40:
                    getattr(message, field.name).SetInParent()
                    self.fill(getattr(message, field.name), depth + 1)
            else:
                setattr(message, field.name, self.value(field))
        return message

    def bytes_for(self, kind):
        data = bytearray(self.fill(message_classes().GetSymbol(kind.full_name)()).SerializeToString())
        for _ in range(self.random.choice((0, 0, 0, 1, 5)) if data else 0):
            data[self.random.randrange(len(data))] = self.random.randrange(256)
        return bytes(data)


def methods():
    for schema in [*SCHEMAS, raft_pb2]:
        for service in schema.DESCRIPTOR.services_by_name.values():
            yield from (method for method in service.methods if method.name not in ON_PURPOSE)


def send(channel, requests, method):
    """Returns the status, or None for a stream that is still open after a while."""
    kind = ("stream" if method.client_streaming else "unary") + "_" + (
        "stream" if method.server_streaming else "unary")
    call = getattr(channel, kind)(f"/{method.containing_service.full_name}/{method.name}",
                                  bytes, bytes)
    given = [requests.bytes_for(method.input_type) for _ in range(3)]
    try:
        replies = call(iter(given) if method.client_streaming else given[0],
                       timeout=1 if method.server_streaming else 60)
        if method.server_streaming:
            for _ in replies:
                pass
    except grpc.RpcError as error:
        if method.server_streaming and error.code() == grpc.StatusCode.DEADLINE_EXCEEDED:
            return None
        return error
    return None


@check
def no_request_ends_a_node_or_stops_a_shard():
    seed = int(os.environ.get("KELBRANT_TEST_SEED", random.randrange(2**32)))
    print("seed", seed)
    with Node("--owner-shards", "3") as node:
        groups = [next(groups_on(shard, 3)) for shard in (1, 2, 3)]
        write = lambda group: node.client.AddEpisode(group_id=group, session_id="s1", content=b"pie")
        known = [UUID(write(group).episode_uuid).bytes for group in groups]
        until = time.monotonic() + SECONDS
        unimplemented, slow = set(), set()

        def abuse(number):
            requests = Requests(seed + number, groups, known)
            every = list(methods())
            with grpc.insecure_channel(node.address) as channel:
                while time.monotonic() < until and node.is_running():
                    for method in requests.random.sample(every, len(every)):
                        error = send(channel, requests, method)
                        if error and error.code() == grpc.StatusCode.UNIMPLEMENTED:
                            unimplemented.add(method.name)
                        if error and error.code() == grpc.StatusCode.DEADLINE_EXCEEDED:
                            slow.add(method.name)
                        if time.monotonic() > until:
                            break

        with ThreadPoolExecutor(CALLERS) as callers:
            list(callers.map(abuse, range(CALLERS)))
        assert node.is_running(), "the node has ended"
        expect((unimplemented, slow), (set(), set()))
        for _ in range(2):
            for group in groups:
                write(group)
            node.kill()
            node.start()
