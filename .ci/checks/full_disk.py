"""Nodes whose disks fill up."""

import functools
import os
import uuid

import grpc

from enrichment import STORY, check_story, tell
from harness import (Cluster, check, eventually, expect, group_on, node_with_models, run, struct,
                     values)

OWN_MOUNTS = ["unshare", "--map-root-user", "--mount"]


@functools.partial(check, prefix=OWN_MOUNTS)
def a_full_disk_costs_no_confirmed_turn():
    os.mkdir("data")
    run("mount", "-t", "tmpfs", "-o", "size=200m", "none", "data")
    try:
        fill_and_restart()
    finally:
        run("umount", "--lazy", "data")


def fill_and_restart():
    with node_with_models("--story", STORY) as (node, models, call):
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

        run("mount", "-o", "remount,size=2g", "data")
        node.start()
        eventually(lambda: keep(1000) is None)
        for turn, text in kept:
            (item,) = node.client.GetSessionBuffer(group_id="g", session_id=str(turn)).items
            assert item.message.content == text, turn
        check_story(call, episodes)


@functools.partial(check, prefix=OWN_MOUNTS)
def a_node_with_a_full_disk_answers_for_no_shard_and_comes_back():
    os.mkdir("node-2")
    run("mount", "-t", "tmpfs", "-o", "size=200m", "none", "node-2")
    try:
        fill_one_of_three()
    finally:
        run("umount", "--lazy", "node-2")


def fill_one_of_three():
    with Cluster(3) as cluster:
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

        run("mount", "-o", "remount,size=2g", "node-2")
        expect(full.process.wait(60), 1)
        full.start()
        eventually(lambda: count(full) == added)
