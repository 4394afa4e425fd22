"""Nodes whose disks fill up."""

import contextlib
import functools
import itertools
import os
import uuid

import grpc

from enrichment import STORY, check_story, tell
from harness import (Cluster, Node, accepts, check, eventually, expect, group_on, node_with_models,
                     run, struct, values)

check_with_mounts = functools.partial(check, prefix=["unshare", "--map-root-user", "--mount"])


@contextlib.contextmanager
def small_disk(directory, size):
    """What it yields makes room there."""
    os.mkdir(directory)
    run("mount", "-t", "tmpfs", "-o", f"size={size}", "none", directory)
    try:
        yield lambda: run("mount", "-o", "remount,size=2g", directory)
    finally:
        run("umount", "--lazy", directory)


@check_with_mounts
def a_minimal_node_comes_back_from_a_full_disk():
    with small_disk("data", "60m") as make_room, Node("--minimal") as node:
        def add(number):
            return accepts(node.client.AddEpisode, group_id="g", session_id="s",
                           content=b"%d %s" % (number, os.urandom(20_000).hex().encode()))

        eventually(lambda: add(0))
        refused = next(number for number in itertools.count(1) if not add(number))
        assert "No space left on device" in node.output()

        make_room()
        node.kill()
        node.start()
        eventually(lambda: add(refused + 1))
        turns = node.client.GetSessionBuffer(group_id="g", session_id="s").items
        kept = {int(turn.message.content.split()[0]) for turn in turns}
        # Refused writes may have been stored, too.
        expect(set(range(refused - 50, refused)) - kept, set())


@check_with_mounts
def a_full_disk_costs_no_confirmed_turn():
    with (small_disk("data", "200m") as make_room,
          node_with_models("--story", STORY) as (node, models, call)):
        episodes = tell(call)
        kept = []

        def keep(turn):
            text = b"%d %s" % (turn, os.urandom(500_000).hex().encode())
            try:
                node.client.AddEpisode(group_id="g", session_id=str(turn), content=text,
                                       enrich_mode="ENRICH_MODE_DISABLED")
                kept.append((turn, text))
            except grpc.RpcError as error:
                return error.details()

        refusal = next(filter(None, map(keep, range(1000))))
        assert "No space left" in refusal + node.output(), refusal
        if node.is_running():
            node.kill()

        make_room()
        node.start()
        eventually(lambda: keep(1000) is None)
        for turn, text in kept:
            (item,) = node.client.GetSessionBuffer(group_id="g", session_id=str(turn)).items
            assert item.message.content == text, turn
        check_story(call, episodes)


@check_with_mounts
def a_node_with_a_full_disk_answers_for_no_shard_and_comes_back():
    with small_disk("node-2", "200m") as make_room, Cluster(3) as cluster:
        full = cluster.nodes[2]

        def add(number):
            cluster.call("ExecuteCypher",
                         query="CREATE (:Note {uuid: $uuid, group_id: $group_id, text: $text})",
                         params=struct(group_id=group_on(1, 3), uuid=str(uuid.UUID(int=number + 1)),
                                       text=os.urandom(250_000).hex()))

        def count(node):
            """On the node's own copies of all shards; nothing if it has none."""
            try:
                reply = node.client.ExecuteCypher(query="MATCH (n:Note) RETURN count(n)")
                return values(reply)[0][0]
            except grpc.RpcError as error:
                expect(error.code(), grpc.StatusCode.UNAVAILABLE)

        added = 0
        while "the disk is full" not in full.output():
            added += 1
            assert added < 1000, "the disk does not fill up"
            add(added)
        eventually(lambda: count(full) is None)
        eventually(lambda: count(cluster.nodes[0]) == added)

        make_room()
        expect(full.process.wait(60), 1)
        full.start()
        eventually(lambda: count(full) == added)
