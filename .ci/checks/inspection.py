"""Looking into a running node, as consoles and operators do."""

import os
import re
import shutil
import subprocess
import uuid

from console import get
from enrichment import STORY, check_story, tell
from harness import (BUILD, Cluster, FreePort, ModelServer, Node, check, configure, eventually,
                     expect, group_on, node_with_models, struct, values)

LEADER = 4


def create(call, group):
    """A node of the graph, from which others can tell that there is such a group."""
    call("ExecuteCypher", query="CREATE (:Entity {uuid: $uuid, group_id: $group_id, name: 'Ada'})",
         params=struct(uuid=str(uuid.uuid4()), group_id=group))


@check
def a_node_alone_shows_itself_as_a_cluster_of_one():
    with Node("--minimal") as node:
        status = node.client.GetClusterStatus()
        expect((status.routing_epoch, [(one.node_id, list(one.leads_shards), one.addr)
                                       for one in status.nodes]),
               (1, [(0, [status.shards[0].shard_id], node.address)]))
        expect(len(status.shards), 1)
        create(node.call, "g")
        node.client.ExecuteCypher(query="MATCH (n) DELETE n")
        create(node.call, "g")
        expect([(group.group_id, group.element_count) for group in node.client.ListGroups().groups],
               [("g", 1)])
        expect(node.client.GetGroupStats(group_id="g").element_count, 1)


@check
def every_node_knows_the_cluster_and_its_own_shards():
    with Cluster(3) as cluster:
        groups = {shard: group_on(shard, 3) for shard in (1, 2, 3)}
        for group in groups.values():
            create(cluster.call, group)

        def leaders():
            """As the nodes see themselves: of the meta group and of each shard."""
            return [[shard.shard_id for shard in node.client.GetClusterStatus().shards
                     if shard.state == LEADER] for node in cluster.nodes]
        eventually(lambda: sorted(sum(leaders(), [])) == [0, 1, 2, 3])
        for node in cluster.nodes:
            table = node.client.GetRoutingTable()
            expect(([one.shard_id for one in table.shards], len(table.owner_slots.shards)),
                   ([1, 2, 3], 4096))
            # A replica may be behind.
            eventually(lambda: sorted(one.group_id for one in node.client.ListGroups().groups)
                       == sorted(groups.values()))
            expect(node.client.GetGroupStats(group_id=groups[2]).shard_id, 2)


@check
def a_node_tells_what_it_holds_and_has_done():
    with node_with_models("--story", STORY) as (node, models, call):
        episodes = tell(call)
        check_story(call, episodes)

        eventually(lambda: not call("GetMemoryOps").ops)
        stats = call("GetGroupStats", group_id="ada")
        (group,) = call("ListGroups").groups
        expect((group.group_id, group.element_count, group.coherence),
               ("ada", stats.element_count, stats.coherence.coherence))
        expect((stats.enrich_queue_depth, stats.oldest_pending_us), (0, 0))
        memory = call("GetMemoryOverview")
        expect((memory.turns, memory.waiting, memory.failed), (len(episodes), 0, 0))
        facts = call("ExecuteCypher", query="MATCH (:Entity)-[f]->(:Entity) RETURN count(f)")
        expect([[memory.facts]], values(facts))
        overview = call("GetStoreOverview")
        rows = {count.cf: count.rows for count in overview.cf_counts}
        expect((rows["g_node"], rows["g_edge"], rows["enrichment"], overview.total_rows),
               (stats.element_count, stats.edge_count, len(episodes), sum(rows.values())))

        (postings,) = call("InspectPostings", term="Lisbon", field="episode_content").postings
        expect([uuid.UUID(bytes=entry.uuid) for entry in postings.entries],
               [uuid.UUID(episodes[3])])

        listed, token = [], b""
        while True:
            page = call("ListEnrichmentCheckpoints", group_id="ada", shard_id=stats.shard_id,
                        page_size=3, page_token=token)
            listed += [str(uuid.UUID(bytes=one.episode_uuid)) for one in page.checkpoints]
            token = page.next_page_token
            if not token:
                break
        expect(listed, sorted(episodes))

        def trace():
            return call("GetMemoryOpTrace", op_id=uuid.UUID(episodes[0]).bytes).events
        eventually(lambda: trace()[-1:] and trace()[-1].to_label == "ENRICH_STATE_ENRICHED")
        steps = [(event.from_state, event.to_state) for event in trace() if event.ok]
        expect((steps[0][0], [to for _, to in steps[:-1]]), (0, [after for after, _ in steps[1:]]))

        performance = call("GetPerformanceMetrics")
        counts = {row.method: row.count for row in performance.methods}
        expect(counts["/kelbrant.v1.MemoryService/AddEpisode"], len(episodes))
        expect([size.vkind for size in performance.index_sizes], [0, 1, 2])

        (pipeline,) = call("GetPipelineStatus", all_shards=True).shards
        expect((pipeline.shard_id, pipeline.gated), (stats.shard_id, False))
        propagation = call("GetConfigPropagation")
        expect((len(propagation.config_digest), propagation.shards[0].last_error), (64, ""))


def metrics(node):
    """The samples by their names and labels. Prometheus itself has to accept the page."""
    status, headers, page = get(node, "/metrics")
    expect((status, headers["content-type"]), (200, "text/plain; version=0.0.4; charset=utf-8"))
    promtool = shutil.which("promtool") or f"{os.path.dirname(BUILD)}/prometheus/usr/bin/promtool"
    judged = subprocess.run([promtool, "check", "metrics"], input=page, capture_output=True)
    # Ignores promtool's remarks on the style of three names, which must stay for existing scrapers.
    remarks = [line for line in judged.stderr.decode().splitlines()
               if not re.match(r"kelbrant_(llm_latency_ms|vector_search_ms|store_bytes_total) ", line)]
    expect((judged.returncode in (0, 3), remarks), (True, []))
    return dict(line.rsplit(" ", 1) for line in page.decode().splitlines() if line[0] != "#")


@check
def prometheus_reads_a_node():
    model = 'a "model" \\ of ours'
    with ModelServer() as models, Node(
            console=FreePort(), MEM_LIMIT="4000000000", KELBRANT_ENRICH_SCHEDULE="batch") as node:
        configure(node, models, model)
        for mode in "ENRICH_MODE_BACKGROUND", "ENRICH_MODE_DISABLED":  # the first waits for others
            node.client.AddEpisode(group_id="g", session_id="s", content=b"hello", enrich_mode=mode)
        samples = metrics(node)
        escaped = model.replace("\\", "\\\\").replace('"', '\\"')
        assert any(name.startswith("kelbrant_llm_latency_ms") and f'model="{escaped}"' in name
                   for name in samples), samples
        for name, value in {'kelbrant_raft_is_leader{group="1"}': "1",
                            'kelbrant_enrichment_queue_depth{shard="1",state="pending"}': "1",
                            'kelbrant_memory_ceiling_bytes{source="downward API MEM_LIMIT"}': "4000000000",
                            'kelbrant_setting_info{key="resources.memory_limit_bytes",'
                            'value="4000000000"}': "1"}.items():
            expect((name, samples.get(name)), (name, value))

    with Node("--minimal", console=FreePort()) as node:
        assert 'kelbrant_store_column_families{shard="0"}' in metrics(node)
