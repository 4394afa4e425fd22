"""What operators remove is gone for good, and nothing else is."""

import collections
import itertools
import re
import resource
import subprocess
from concurrent.futures import ThreadPoolExecutor
from uuid import uuid4

import grpc
from kelbrant.v1 import memory_pb2

from dreams import leads
from enrichment import STORY, chats, is_enriched, rows, tell
from faults import expect_equal_replicas
from harness import (KELBRANT, Cluster, FreePort, Node, check, eventually, expect, groups_on,
                     node_with_models, read, run, struct)

FAMILIES = ["g_node", "g_edge", "v_vec", "enrichment", "trig_subs", "dream_jobs"]


def admin(node, *words, status=0):
    return run(KELBRANT, "admin", *words, "--addr", f"http://{node.address}", status=status).decode()


def remember(call, group):
    call("AddEpisode", group_id=group, session_id="s", content=b"I am Ada.")
    create = ("CREATE (:Entity {uuid: $ada, group_id: $group_id, name: 'Ada'})"
              "-[:KNOWS {uuid: $knows, group_id: $group_id}]->"
              "(:Entity {uuid: $bob, group_id: $group_id, name: 'Bob'})")
    uuids = {name: str(uuid4()) for name in ("ada", "knows", "bob")}
    call("ExecuteCypher", query=create, params=struct(group_id=group, **uuids))


def memories(node, group):
    """What the node's own replicas hold of the group, whoever leads them."""
    found = node.client.ExecuteCypher(query=f"MATCH (n {{group_id: '{group}'}}) RETURN n.name")
    words = {"kind": "BM25", "index": "node_name_and_summary"}
    hits = node.client.Search(query="Ada", recipe={"retrievers": [words]}).results
    return sorted(row.values[0].string_value for row in found.rows), len(hits)


def add_turns(node, group, count):
    """With many calls under way at once."""
    send = node.client.channel.unary_unary(
        "/kelbrant.v1.MemoryService/AddEpisode", memory_pb2.AddEpisodeRequest.SerializeToString,
        memory_pb2.AddEpisodeResponse.FromString)
    calls = collections.deque()
    for number in range(count):
        calls.append(send.future(memory_pb2.AddEpisodeRequest(
            group_id=group, session_id=f"s{number % 7}", content=b"Ada moved to Lisbon.")))
        if len(calls) > 500:
            calls.popleft().result()
    for call in calls:
        call.result()


def add_entities(call, group, count):
    for begin in range(0, count, 5000):
        uuids = [str(uuid4()) for _ in range(begin, min(begin + 5000, count))]
        call("ExecuteCypher", params=struct(uuids=uuids, group_id=group),
             query="UNWIND $uuids AS uuid "
                   "CREATE (:Entity {uuid: uuid, group_id: $group_id, name: 'Bob builds bridges'})")


def shows(node, group, expected):
    """No node of a new cluster can tell before it has joined all shards."""
    try:
        return memories(node, group) == expected
    except grpc.RpcError as error:
        expect(error.code(), grpc.StatusCode.UNAVAILABLE)


@check
def a_wiped_group_is_gone_from_every_replica():
    # A node answers questions about all groups from its own replicas, if there are several shards.
    with Cluster(3, "--owner-shards", "2") as cluster:
        gone, kept = itertools.islice(groups_on(1, 2), 2)

        def turns(group):
            return len(cluster.call("GetSessionBuffer", repeatable=True, group_id=group,
                                    session_id="s").items)

        remember(cluster.call, kept)
        for after_enrichment in (False, True):
            remember(cluster.call, gone)
            if after_enrichment:
                cluster.nodes[0].client.WipeData(category="WIPE_CATEGORY_ENRICHMENT",
                                                 group_id=gone, confirm=True)
            for node in cluster.nodes:
                eventually(lambda: shows(node, gone, (["Ada", "Bob"], 2)))
            # At least one of the two does not lead the shard.
            node = cluster.nodes[1 + after_enrichment]
            lines = admin(node, "wipe", "--group", gone, "--confirm").splitlines()
            expect(lines[0], f'wiped group "{gone}" across 1 shard.')
            counts = dict(line.split() for line in lines[1:])
            expect(sorted(counts), sorted([*FAMILIES, "total"]))
            expect((counts["g_node"], counts["g_edge"]), ("2", "1"))
            expect(int(counts["total"]), sum(int(counts[family]) for family in FAMILIES))
            for node in cluster.nodes:
                eventually(lambda: shows(node, gone, ([], 1)))
                expect(memories(node, kept), (["Ada", "Bob"], 1))
            expect((turns(gone), turns(kept)), (0, 1))

        # A script for one group can write to another, and does so on the shard of the first.
        first = next(groups_on(2, 2))
        cluster.call("ExecuteCypher", params=struct(group_id=first, other=gone, uuid=str(uuid4())),
                     query="CREATE (:Entity {uuid: $uuid, group_id: $other, name: 'Ada'})")
        expect(cluster.nodes[0].client.WipeNamespace(group_id=gone, confirm=True).shards_wiped, 2)
        for node in cluster.nodes:
            eventually(lambda: shows(node, gone, ([], 1)))
        expect_equal_replicas(cluster.nodes, shards=(1, 2))


@check
def a_group_stays_wiped_when_its_model_answers():
    with node_with_models("--story", STORY) as (node, models, call):
        # Another group needs several answers, one after another. Once it has them, that for the
        # first one has long come.
        models.script({"route": "chat", "delay": 1})
        tell(call)
        eventually(lambda: chats(models))
        expect(node.client.WipeNamespace(group_id="ada", confirm=True).shards_wiped, 1)
        other = call("AddEpisode", group_id="other", session_id="s", content=b"I like tea.")
        seen = {"group_id": "other", "episode_uuid": other.episode_uuid, "dry_run": True}
        eventually(lambda: node.client.ReplayEnrichment(**seen).rewound_to == 10)
        expect(rows(call, "MATCH (n {group_id: $group_id}) RETURN n"), [])
        expect(len(node.client.GetSessionBuffer(group_id="ada", session_id="chat").items), 0)

        models.script()
        episodes = tell(call)
        eventually(lambda: all(is_enriched(call, episode) for episode in episodes))
        expect(len(rows(call, "MATCH (n:Entity {group_id: $group_id, name: 'Ada'}) RETURN n")), 1)


@check
def a_turn_that_comes_during_a_wipe_stays_whole_or_goes():
    with Node() as node:
        call = node.call
        add_turns(node, "gone", 20_000)
        sessions = []
        with ThreadPoolExecutor() as pool:
            wipe = pool.submit(call, "WipeNamespace", group_id="gone", confirm=True)
            while not wipe.done():
                sessions.append(f"new-{len(sessions)}")
                call("AddEpisode", group_id="gone", session_id=sessions[-1], content=b"I am Ada.")
            wipe.result()
        kept = [session for session in sessions
                if call("GetSessionBuffer", group_id="gone", session_id=session).items]
        # As many wait to be learned from.
        expect(call("GetGroupStats", group_id="gone").enrich_queue_depth, len(kept))


@check
def what_a_kill_cuts_off_is_finished_by_the_next_leader():
    first, ada, bob = (f"00000000-0000-0000-0000-{number:012}" for number in range(3))
    with Cluster(3, "--owner-shards", "1") as cluster:
        call = cluster.call

        def cut_off(method, has_begun, **fields):
            """The leader dies in the middle of the call, which is then made again."""
            leader = eventually(lambda: next(filter(leads, cluster.nodes), None))
            with ThreadPoolExecutor() as pool:
                answer = pool.submit(call, method, repeatable=True, **fields)
                eventually(has_begun)
                leader.kill()
                answer.result()
            leader.start()

        def entities(group):
            return rows(call, f"MATCH (n {{group_id: '{group}'}}) RETURN count(n)")[0][0]

        load = {"query": "CREATE (:Entity {uuid: $uuid, group_id: $group_id, name: 'Bob'})",
                "params": struct(uuid=first, group_id="gone"), "request_id": b"load"}
        call("ExecuteCypher", **load)
        add_entities(call, "gone", 20_000)
        # A wipe deletes graph nodes in the order of their uuids.
        cut_off("WipeNamespace", lambda: not rows(call, "MATCH (n {uuid: $uuid}) RETURN n", uuid=first),
                group_id="gone", confirm=True)
        expect(entities("gone"), 0)
        # A loader that is run again begins anew.
        call("ExecuteCypher", **load)
        expect(entities("gone"), 1)

        rows(call, "CREATE (:Entity {uuid: $ada, group_id: $group_id, name: 'Ada'}), "
                   "(:Entity {uuid: $bob, group_id: $group_id, name: 'Bob'})", ada=ada, bob=bob)
        for _ in range(4):
            rows(call, "MATCH (ada {uuid: $ada}) MATCH (bob {uuid: $bob}) UNWIND $uuids AS uuid "
                       "MERGE (bob)-[:KNOWS {uuid: uuid, group_id: $group_id}]->(ada)",
                 ada=ada, bob=bob, uuids=[str(uuid4()) for _ in range(5000)])
        cut_off("MergeEntities", lambda: True, group_id="ada", winner_uuid=ada, loser_uuids=[bob],
                confirm=True)
        expect(rows(call, "MATCH (n)-[r]->(m) RETURN n.name, m.name, count(r)"),
               [["Ada", "Ada", 20_000]])
        expect_equal_replicas(cluster.nodes, shards=(1,))


@check
def a_wipe_takes_no_more_memory_than_there_is():
    with Node(KELBRANT_MEMORY_BUDGET_BYTES=str(256 << 20)) as node:
        call = node.call
        add_turns(node, "gone", 300_000)
        add_entities(call, "kept", 40_000)
        used = int(re.search(rb"VmData:\s*(\d+)", read(f"/proc/{node.process.pid}/status"))[1]) << 10
        limit = used + (100 << 20)
        resource.prlimit(node.process.pid, resource.RLIMIT_DATA, (limit, limit))
        wiped = call("WipeNamespace", group_id="gone", confirm=True)
        expect(wiped.deleted_counts["enrichment"], 300_000)
        call("WipeData", category="WIPE_CATEGORY_POSTINGS", confirm=True)
        node.kill()
        node.port.within = ("prlimit", f"--data={limit}")
        node.start()
        expect(len(call("GetSessionBuffer", group_id="gone", session_id="s0").items), 0)
        names, hits = memories(node, "kept")
        expect((len(names), hits), (40_000, 0))


@check
def the_commands_do_no_more_than_they_are_told():
    with Node("--minimal") as node:
        call = node.call
        for group in ("a", "b"):
            remember(call, group)
        before = memories(node, "a"), memories(node, "b")

        assert "DRY RUN — would wipe" in admin(node, "wipe", "--group", "a")
        refused = subprocess.run([KELBRANT, "admin", "wipe", "--group", "", "--confirm"],
                                 capture_output=True, text=True)
        expect((refused.returncode, refused.stderr.splitlines()[0]),
               (2, "kelbrant admin wipe: one of --all or --group <id> is required"))
        names = "MATCH (n {group_id: 'a'}) RETURN n.name, n.uuid"
        uuids = dict(rows(call, names))
        merge = ["merge-entities", "--group", "a", "--winner", uuids["Ada"], "--loser",
                 uuids["Bob"], "--loser", uuids["Bob"].upper()]
        plan = admin(node, *merge)
        assert plan.startswith(f"would merge 1 entity into {uuids['Ada']} (\"Ada\") in group a.\n"
                               f"  {uuids['Bob']} \"Bob\" — 1 incident edge\n"), plan
        assert "\nDRY RUN — nothing was written." in plan, plan
        expect((memories(node, "a"), memories(node, "b")), before)

        merged = admin(node, *merge, "--confirm")
        expect(merged.splitlines()[0].split()[0], "merged")
        assert "aliases folded: Bob" in merged, merged
        again = admin(node, *merge, "--confirm")
        assert "Nothing to do — every named entity was already merged" in again, again

        expect(admin(node, "wipe", "--all", "--confirm").splitlines()[0],
               "wiped ALL groups on every owner shard across 1 shard.")
        expect((memories(node, "a"), memories(node, "b")), (([], 0), ([], 0)))


@check
def a_wipe_without_a_node_says_so():
    nobody = f"http://{FreePort().address}"
    wiped = subprocess.run([KELBRANT, "admin", "wipe", "--all", "--confirm", "--addr", nobody],
                           capture_output=True, text=True)
    expect((wiped.returncode, wiped.stdout, wiped.stderr),
           (1, "", f"kelbrant admin wipe: cannot connect to {nobody}: transport error\n"))
