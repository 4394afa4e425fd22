"""Plain `serve`: alone, and as three nodes of which any may die."""

import contextlib
import os

import grpc

from harness import Cluster, Node, accepts, check, eventually, expect, group_on


@check
def a_lone_node_serves_its_first_caller():
    with Node() as node:
        node.client.AddEpisode(group_id="g", session_id="s", content=b"hello")
        assert "(node Some(0), 1 peer(s), 1 owner shard(s), meta over [0])" in node.output()


@check
def any_of_three_nodes_may_die():
    groups = [f"g{number}" for number in range(6)]

    def keep(goal):
        for group in groups:
            cluster.call("UpsertGoal", repeatable=True, group_id=group, goal_id=goal, title=goal)

    with Cluster(3) as cluster:
        keep("start")
        for id, node in enumerate(cluster.nodes):
            node.kill()
            keep(f"without {id}")
            node.start()
        for group in groups:
            goals = cluster.call("ListGoals", repeatable=True, group_id=group).goals
            expect(sorted(goal.title for goal in goals),
                   ["start", "without 0", "without 1", "without 2"])


@check
def all_nodes_take_what_one_has_accepted():
    cluster = Cluster(3)
    first, *others = cluster.nodes
    for node in others:
        node.environment["KELBRANT_RAFT_MAX_MSG_MB"] = "4"
    with cluster:
        def is_stored():
            text = os.urandom(3 << 20).hex().encode()
            pieces = [{"data": text[at:at + (1 << 20)]} for at in range(0, len(text), 1 << 20)]
            return accepts(lambda: first.client.AddDocument({"header": {"group_id": "g"}}, *pieces))

        # Some belong to a shard that this node leads, within a minute of its start.
        eventually(is_stored, 200)
        for shard in 1, 2, 3:
            cluster.call("AddEpisode", group_id=group_on(shard, 3), session_id="s", content=b"hello")


@check
def a_setting_holds_on_all_nodes_and_through_restarts():
    def shown(node):
        settings = {setting.key: setting for setting in node.client.GetSettings().settings}
        return settings["debug_log.max_events"]

    def update(node, value):
        # The call fails during an election.
        with contextlib.suppress(grpc.RpcError):
            reply = node.client.UpdateSetting(key="debug_log.max_events", value=value)
            return reply.applied_value == value

    with Cluster(3) as cluster:
        for value, node in zip(("100", "200", "300"), cluster.nodes):
            eventually(lambda: update(node, value))
            eventually(lambda: all(shown(node).current_value == value for node in cluster.nodes))
        for node in cluster.nodes:
            node.kill()
        for node in cluster.nodes:
            node.launch()
        for node in cluster.nodes:
            node.wait()
            eventually(lambda: shown(node).current_value == "300")
            expect(shown(node).source, "cluster_override")
