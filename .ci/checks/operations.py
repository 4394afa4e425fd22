"""What docs/operations.md promises: clusters that grow, lose nodes for good and come back from a
copy."""

import glob
import re
import shutil
from uuid import UUID, uuid4

import grpc

from harness import Cluster, FreePort, Node, accepts, check, eventually, expect, struct

GROUPS = [f"g{number}" for number in range(8)]  # on all shards


def keep(cluster, goal):
    for group in GROUPS:
        cluster.call("UpsertGoal", repeatable=True, group_id=group, goal_id=goal, title=goal)


def expect_kept(cluster, *goals):
    for group in GROUPS:
        kept = cluster.call("ListGoals", repeatable=True, group_id=group).goals
        expect(sorted(goal.title for goal in kept), sorted(goals))


def wait_for_voters(cluster, *ids):
    """Until each of these nodes says so of each of its groups, as it does every few seconds."""
    def are_right(node):
        latest = dict(re.findall(r"raft group (\d+) node \d+ HEARTBEAT: .* voters=\[(.*?)\]",
                                 node.output()))
        return set(latest.values()) == {", ".join(map(str, ids))}
    for id in ids:
        eventually(lambda: are_right(cluster.nodes[id]), seconds=200)


@check
def a_cluster_grows_from_one_node_until_any_may_die():
    with Cluster(1, "--owner-shards", "2") as cluster:
        keep(cluster, "alone")
        nobody = FreePort()
        cluster.call("JoinCluster", repeatable=True, node_id=9, addr=f"http://{nobody.address}")
        cluster.join()
        cluster.join()
        keep(cluster, "growing")
        cluster.call("LeaveCluster", repeatable=True, node_id=9)
        wait_for_voters(cluster, 0, 1, 2)
        eventually(lambda: [shard.members[:] for shard in
                            cluster.nodes[2].client.GetRoutingTable().shards] == [[0, 1, 2]] * 2)
        for id, node in enumerate(cluster.nodes):
            node.kill()
            keep(cluster, f"without {id}")
            node.start()
        expect_kept(cluster, "alone", "growing", "without 0", "without 1", "without 2")


@check
def wrong_peers_can_be_corrected_until_the_cluster_has_formed():
    nobody = ",9=http://127.0.0.1:1"

    def start_with_wrong_peers(node):
        right = node.flags
        node.flags = [flag + nobody if flag.startswith("0=") else flag for flag in right]
        node.start()
        node.kill()
        node.flags = right

    cluster = Cluster(2)
    for node in cluster.nodes:
        start_with_wrong_peers(node)
    with cluster:
        cluster.call("AddEpisode", group_id="g", session_id="s", content=b"hello")

    port = FreePort()
    node = Node("--node-id", "0", "--peers", f"0=http://{port.address}", data_dir="alone", port=port)
    start_with_wrong_peers(node)
    node.flags = []
    with node:
        eventually(lambda: accepts(node.client.AddEpisode, group_id="g", session_id="s",
                                   content=b"hello"))


@check
def nodes_join_over_tls():
    with Cluster(1, "--tls", "auto", "--tls-accept-first") as cluster:
        keep(cluster, "alone")
        cluster.join()
        cluster.join()
        wait_for_voters(cluster, 0, 1, 2)
        cluster.nodes[0].kill()
        expect_kept(cluster, "alone")


@check
def a_new_node_takes_the_place_of_one_that_lost_its_disk():
    with Cluster(3) as cluster:
        keep(cluster, "first")
        # The first leader of a group needs the votes of all.
        cluster.call("SetGroupPolicy", repeatable=True, group_id="any")
        lost = cluster.nodes[2]
        lost.kill()
        shutil.rmtree(lost.data_dir)

        cluster.call("LeaveCluster", repeatable=True, node_id=2)
        cluster.join()
        wait_for_voters(cluster, 0, 1, 3)
        # The node that has left is not asked any more.
        usage = lambda: cluster.nodes[0].client.GetLlmUsage()
        eventually(lambda: (reply := usage()).nodes_reported[:] == [0, 1, 3] and not reply.partial)
        cluster.nodes[0].kill()
        keep(cluster, "second")
        expect_kept(cluster, "first", "second")


@check
def each_of_four_nodes_reads_what_is_new():
    def count(node):
        try:
            return node.client.ExecuteCypher(query="MATCH (t:Thing) RETURN count(t)").rows[0]
        except grpc.RpcError as error:
            expect(error.code(), grpc.StatusCode.UNAVAILABLE)  # it still lacks a replica

    with Cluster(3) as cluster:
        cluster.join()
        for number, group in enumerate(GROUPS, 1):
            thing = struct(uuid=str(uuid4()), group_id=group)
            cluster.call("ExecuteCypher", params=thing,
                         query="MERGE (t:Thing {uuid: $uuid, group_id: $group_id})")
            for node in cluster.nodes:
                eventually(lambda: (row := count(node)) and row.values[0].int_value == number)


@check
def a_copy_of_a_stopped_node_serves_what_it_held():
    with Node() as node:
        node.client.AddEpisode(group_id="g", session_id="s", content=b"kept")
        node.kill()
        shutil.copytree(node.data_dir, "copy")
        with Node(data_dir="copy") as restored:
            turns = restored.client.GetSessionBuffer(group_id="g", session_id="s").items
            expect([turn.message.content for turn in turns], [b"kept"])


@check
def a_damaged_shard_is_made_anew_from_its_log_and_image():
    def add(content):
        node.client.AddEpisode(group_id="g", session_id="s", content=content,
                               enrich_mode="ENRICH_MODE_DISABLED")

    with Node() as node:
        add(b"behind the image")
        while not glob.glob("data/dod-raft/snapshots/1-*"):
            node.client.ExecuteCypher(query="MERGE (b:Bulk {uuid: $uuid}) SET b.text = $text",
                                      params=struct(uuid=str(UUID(int=1)), text="x" * 1_000_000))
        add(b"in the log")
        node.kill()
        with open("data/data-1/MANIFEST", "r+b") as manifest:
            manifest.write(b"damaged")
        node.start()
        assert "data/data-1 is damaged and is made anew" in node.output()
        turns = eventually(lambda: node.client.GetSessionBuffer(group_id="g", session_id="s").items)
        expect({turn.message.content for turn in turns}, {b"behind the image", b"in the log"})
