"""A node whose disk fills up."""

import functools
import os

import grpc

from enrichment import STORY, check_story, tell
from harness import check, eventually, node_with_models, run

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
