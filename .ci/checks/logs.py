"""The debug log of a whole cluster, through any of its nodes."""

import contextlib
import os
import signal
import threading
import time
import uuid
from concurrent.futures import ThreadPoolExecutor
from unittest import mock

import grpc

from agent import Agent
from authorization import granted, keygen
from harness import Cluster, Node, accepts, check, eventually, expect, read, struct


def tell(node, group, words):
    """Adds a turn until it is in the log: capture begins a moment after it is switched on."""
    def event():
        node.client.AddEpisode(group_id=group, session_id="s", content=words.encode())
        return node.client.GetLogs(filter={"group_id": group, "text": words.upper()}).events
    return eventually(event)[0]


def pages(client, **request):
    """All events, page by page; nothing if a node has not answered in time."""
    events, cursor = [], b""
    while True:
        page = client.GetLogs(cursor=cursor, **request)
        if page.unreachable_nodes:
            return None
        events += page.events
        cursor = page.next_cursor
        if not cursor:
            return events


def order(event):
    return event.ts_us, event.node_id, event.seq


@check
def a_node_logs_what_it_is_told_to():
    with Node() as node:
        node.client.AddEpisode(group_id="a", session_id="s", content=b"before")
        node.client.UpdateSetting(key="debug_log.enabled", value="true")
        event = tell(node, "a", "hello there")
        tell(node, "b", "hello again")
        expect(node.client.GetLogEvent(event_id=event.event_id, node_id=0).input_full,
               "hello there")
        expect((event.title, event.group_id, event.session_id, event.has_full_payload),
               ("episode ingested — enrichment pending", "a", "s", True))
        expect(node.client.GetLogs(filter={"text": "before"}).events[:], [])

        for number in range(250):
            node.client.AddEpisode(group_id="c", session_id="s", content=b"%d" % number)
        eventually(lambda: len(pages(node.client, filter={"group_id": "c"}, limit=100)) == 250)
        listed = pages(node.client, filter={"group_id": "c"}, limit=100)
        expect(listed, sorted(listed, key=order, reverse=True))

        expect(dict(node.client.TruncateLogs(keep_last=10).deleted_per_node).keys(), {0})
        expect(len(pages(node.client)), 10)
        expect(node.client.ClearLogs().deleted_per_node[0], 10)
        expired = node.client.GetLogEvent(event_id=event.event_id, node_id=0)
        expect((expired.payload_expired, expired.input_full), (True, ""))


@check
def scripts_that_wait_for_memory_have_not_failed():
    with Node(KELBRANT_MEMORY_BUDGET_BYTES=str(1 << 30)) as node:
        node.client.UpdateSetting(key="debug_log.enabled", value="true")
        tell(node, "g", "hello")
        with ThreadPoolExecutor(30) as callers:
            list(callers.map(lambda caller: node.client.ExecuteCypher(
                query="UNWIND $ids AS id CREATE (:X {uuid: id, group_id: 'g', x: $xs})", params=struct(
                    xs=list(range(60)), ids=[str(uuid.UUID(int=caller << 32 | i)) for i in range(10_000)])),
                range(30)))
        stage = {"stages": ["DEBUG_STAGE_EXECUTE_CYPHER"]}
        events = eventually(lambda: len(found := pages(node.client, filter=stage)) >= 30 and found)
        expect({event.title for event in events}, {"cypher ok — 0 row(s)"})


class Tail:
    """What a node streams, read in the background."""

    def __init__(self, client):
        self.frames = []
        self.stream = client.StreamLogs()
        self.reader = threading.Thread(target=self.read)
        self.reader.start()

    def read(self):
        with contextlib.suppress(grpc.RpcError):  # it is cancelled in the end
            self.frames.extend(self.stream)

    def warnings(self, node):
        """Whether the node was back, each time."""
        return [frame.warning.recovered for frame in list(self.frames)
                if frame.HasField("warning") and frame.warning.node_id == node]

    def nodes(self):
        return {frame.event.node_id for frame in list(self.frames) if frame.HasField("event")}

    def close(self):
        self.stream.cancel()
        self.reader.join()


@check
def every_node_lists_and_follows_the_events_of_all():
    with Cluster(3) as cluster:
        capture = {"key": "debug_log.enabled", "value": "true"}
        eventually(lambda: accepts(cluster.nodes[0].client.UpdateSetting, **capture))

        def poke():
            """Those that do not lead the group log that they refuse."""
            for node in cluster.running():
                accepts(node.client.AddEpisode, group_id="g", session_id="s", content=b"a turn")
            return True

        def logging_nodes():
            return {event.node_id for event in cluster.nodes[0].client.GetLogs(limit=500).events}
        eventually(lambda: poke() and logging_nodes() == {0, 1, 2})

        def common_listing():
            first, *others = [pages(node.client, limit=3) for node in cluster.nodes]
            return first if all(listing == first for listing in others) else None
        listed = list(map(order, eventually(common_listing)))
        expect(listed, sorted(set(listed), reverse=True))

        # The stream goes on while a node is away, and tells so once.
        tail = Tail(cluster.nodes[0].client)
        eventually(lambda: poke() and tail.nodes() == {0, 1, 2})
        (event,) = cluster.nodes[0].client.GetLogs(limit=1, filter={"node_ids": [2]}).events
        cluster.nodes[2].kill()
        eventually(lambda: tail.warnings(2)[-1:] == [False])
        eventually(lambda: cluster.nodes[0].client.GetLogs().unreachable_nodes[:] == [2])
        cluster.nodes[2].start()
        eventually(lambda: tail.warnings(2)[-1:] == [True])
        tail.close()
        told = tail.warnings(2)
        expect(told, [False, True] * (len(told) // 2))

        # After its restart, the node's older events can still be read in full through any node.
        asked = {"event_id": event.event_id, "node_id": 2}
        eventually(lambda: accepts(cluster.nodes[1].client.GetLogEvent, **asked))
        expect(cluster.nodes[1].client.GetLogEvent(**asked).input_full, "a turn")


@check
def peers_are_asked_in_the_name_of_the_operator():
    with Cluster(3, "--tls", "off", "--custodian-pubkey", keygen("keys")) as cluster:
        channels = [node.client.channel for node in cluster.nodes]
        commands = {"UpdateSetting": "/admin/settings", "GetLogs": "/admin", "StreamLogs": "/admin"}
        admin = Agent(*granted("admin", "--command", "/admin"), channels[0], commands)
        keys = granted("agent", "--command", "/memory", "--group", "home")
        agents = [Agent(*keys, channel) for channel in channels]
        eventually(lambda: accepts(admin.UpdateSetting, key="debug_log.enabled", value="true"))

        # The others have not seen the operator's grant yet.
        tail = Tail(admin)

        def all_tell():
            for agent in agents:
                accepts(agent.AddEpisode, group_id="home", session_id="s", content=b"hello")
            return tail.nodes() == {0, 1, 2}
        eventually(all_tell)
        tail.close()
        eventually(lambda: not admin.GetLogs().unreachable_nodes)

        # A node that comes back later wants a fresh signature, which takes a new call.
        with mock.patch("agent.time.time", return_value=time.time() - 55):
            tail = Tail(admin)
        cluster.nodes[2].kill()
        time.sleep(5)
        cluster.nodes[2].start()
        eventually(lambda: not tail.stream.is_active())
        assert tail.stream.details().startswith("link expired"), tail.stream.details()


@check
def tails_leave_nothing_behind():
    with Cluster(3) as cluster:
        def relays(node):
            count = 0
            for task in os.listdir(f"/proc/{node.process.pid}/task"):
                with contextlib.suppress(FileNotFoundError, ProcessLookupError):  # it has ended
                    name = read(f"/proc/{node.process.pid}/task/{task}/comm")
                    count += name.startswith(b"kelbrant-peer-c")
            return count
        tails = [cluster.nodes[0].client.StreamLogs() for _ in range(100)]
        eventually(lambda: relays(cluster.nodes[0]) == 200)
        for tail in tails:
            tail.cancel()
        eventually(lambda: relays(cluster.nodes[0]) == 0)


@check
def pages_that_wait_for_a_node_that_hangs_are_counted():
    with Cluster(2, KELBRANT_MEMORY_BUDGET_BYTES=str(512 << 20)) as cluster:
        cluster.nodes[1].process.send_signal(signal.SIGSTOP)
        with ThreadPoolExecutor(150) as callers:
            served = list(callers.map(lambda _: accepts(cluster.nodes[0].client.GetLogs, limit=500), range(150)))
        expect(set(served), {True, False})
