"""Plain `serve`, alone and as three nodes."""

from harness import Cluster, Node, check, eventually, expect


@check
def three_nodes_serve_what_each_was_given():
    with Cluster(3) as cluster:
        for number in range(9):
            cluster.call("AddEpisode", group_id=f"g{number}", session_id="s", content=b"hello")
        for number in range(9):
            turns = cluster.call("GetSessionBuffer", group_id=f"g{number}", session_id="s").items
            expect([turn.message.content for turn in turns], [b"hello"])
