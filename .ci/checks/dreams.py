"""Dreams find what is there, once, and change nothing when models or nodes fail."""

import json
import signal
import uuid

from harness import (Cluster, ModelServer, Node, accepts, check, configure, eventually, expect,
                     node_with_models, struct, values)

CONSOLIDATION, ABSTRACTION, DECAY, DEDUP, CONTRADICTION = 2, 3, 4, 7, 8
PENDING, DONE, FAILED = 0, 3, 4
VERDICT = {"preferences": [{"statement": "likes tea", "episode_indices": [0, 2]}],
           "relations": [{"src_index": 0, "dst_index": 1, "fact": "came before",
                          "episode_indices": [1]}]}


def windows(models):
    """The requests to consolidate episodes so far."""
    return [asked for asked in models.requests() if "EPISODES:" in str(asked["body"])]


def rows(call, query, **params):
    return values(call("ExecuteCypher", query=query, params=struct(group_id="g", **params)))


def remember(call, count):
    """Episodes as enrichment leaves them."""
    uuids = [str(uuid.UUID(int=number + 1)) for number in range(count)]
    call("ExecuteCypher", params=struct(group_id="g", uuids=uuids),
         query="UNWIND $uuids AS uuid "
               "CREATE (:Episodic {uuid: uuid, group_id: $group_id, name: 'A short turn.'})")


def consolidated(call):
    return rows(call, "MATCH (e:Episodic {group_id: $group_id}) WHERE e.consolidated_at IS NOT NULL "
                      "RETURN count(e)")[0][0]


def status(call, job):
    return call("GetDreamStatus", repeatable=True, group_id="g", job_uuid=job)


def dream(call, operation, end=DONE):
    """Runs a job to its end."""
    job = call("TriggerDream", group_id="g", op=operation).job_uuid
    eventually(lambda: status(call, job).state in (DONE, FAILED), seconds=180)
    expect(status(call, job).state, end)
    return status(call, job)


@check
def a_backlog_is_consolidated_in_windows():
    with node_with_models() as (node, models, call):
        models.script({"schema": "ConsolidationVerdict", "answer": json.dumps(VERDICT), "times": 1})
        remember(call, 450)
        dream(call, CONSOLIDATION)
        expect(len(windows(models)), 3)
        expect(consolidated(call), 450)
        expect(rows(call, "MATCH (p:Preference {group_id: $group_id}) RETURN p.statement"),
               [["likes tea"]])
        expect(rows(call, "MATCH ({group_id: $group_id})-[r:RELATES_TO]->() RETURN r.fact"),
               [["came before"]])


@check
def a_model_that_does_not_answer_costs_no_episode():
    with node_with_models() as (node, models, call):
        models.script({"schema": "ConsolidationVerdict", "status": 503})
        remember(call, 20)
        expect(dream(call, CONSOLIDATION, end=FAILED).attempt, 5)
        expect(consolidated(call), 0)


@check
def a_restart_ends_no_job_and_is_no_failed_run():
    # Each on a node of its own: after the restart, scheduled jobs may ask the model, too.
    for operation in (CONSOLIDATION, CONTRADICTION):
        with node_with_models(data_dir=f"data-{operation}") as (node, models, call):
            models.script({"route": "chat", "delay": 600})
            remember(call, 20)
            call("ExecuteCypher", params=struct(
                group_id="g", facts=[str(uuid.uuid4()), str(uuid.uuid4())],
                **{name: str(uuid.UUID(int=number + 1)) for number, name in enumerate("ab")}), query="""
                MATCH (a {uuid: $a}), (b {uuid: $b}) UNWIND $facts AS fact
                MERGE (a)-[:RELATES_TO {uuid: fact, group_id: $group_id, fact: fact}]->(b)""")
            job = call("TriggerDream", group_id="g", op=operation).job_uuid
            eventually(lambda: models.requests("chat"))
            expect(status(call, job).attempt, 1)
            node.process.terminate()
            expect(node.process.wait(), -signal.SIGTERM)
            node.start()
            # The lease of the step is not over yet.
            expect((status(call, job).state, status(call, job).attempt), (PENDING, 0))


def leads(node):
    """Whether the node leads the group's shard: the others refuse writes."""
    return accepts(node.client.ExecuteCypher, params=struct(group_id="g"),
                   query="UNWIND [] AS uuid CREATE (:Item {uuid: uuid})")


@check
def another_node_finishes_a_dream():
    with ModelServer() as models, Cluster(3, "--owner-shards", "1") as cluster:
        configure(cluster.nodes[0], models)
        call = cluster.call
        # Any node may lead the shard, so all must have the model's configuration.
        version = cluster.nodes[0].client.GetLlmConfig().version
        eventually(lambda: all(node.client.GetLlmConfig().version >= version
                               for node in cluster.nodes))
        remember(call, 20)
        models.script({"schema": "ConsolidationVerdict", "delay": 600, "times": 1},
                      {"schema": "ConsolidationVerdict", "answer": json.dumps(VERDICT)})
        job = call("TriggerDream", group_id="g", op=CONSOLIDATION).job_uuid
        eventually(lambda: windows(models))
        eventually(lambda: next((node for node in cluster.nodes if leads(node)), None)).kill()
        eventually(lambda: status(call, job).state == DONE, seconds=180)
        expect(consolidated(call), 20)
        expect(rows(call, "MATCH (p:Preference {group_id: $group_id}) RETURN count(p)"), [[1]])


@check
def a_dream_brings_nothing_back_that_was_wiped():
    with node_with_models() as (node, models, call):
        models.script({"schema": "ConsolidationVerdict", "answer": json.dumps(VERDICT), "delay": 2})
        remember(call, 20)
        job = call("TriggerDream", group_id="g", op=CONSOLIDATION).job_uuid
        eventually(lambda: windows(models))
        call("WipeNamespace", group_id="g", confirm=True)
        # A shard runs its dream jobs one after another, so this one ends after the first.
        later = call("TriggerDream", group_id="h", op=ABSTRACTION).job_uuid
        eventually(lambda: call("GetDreamStatus", group_id="h", job_uuid=later).state == DONE)
        expect(rows(call, "MATCH (n {group_id: $group_id}) RETURN n"), [])
        expect(status(call, job).found, False)


@check
def facts_that_exclude_each_other_are_told():
    with Node() as node:
        call = node.call
        a, b, loves, hates = (str(uuid.UUID(int=number)) for number in (1, 2, 3, 4))
        call("ExecuteCypher", params=struct(group_id="g", a=a, b=b, loves=loves, hates=hates), query="""
            CREATE (:Entity {uuid: $a, group_id: $group_id, name: 'Ada'})
                   -[:LOVES {uuid: $loves, group_id: $group_id}]->
                   (:Entity {uuid: $b, group_id: $group_id, name: 'Bob'});
            MATCH (a {uuid: $a}), (b {uuid: $b})
            MERGE (b)-[r:HATES {uuid: $hates, group_id: $group_id}]->(a)""")
        for _ in range(2):
            dream(call, CONTRADICTION)
            expect(rows(call, "MATCH (c:Conflict {group_id: $group_id}) "
                              "UNWIND c.disputed_facts AS fact RETURN fact ORDER BY fact"),
                   [[loves], [hates]])


@check
def merged_entities_keep_all_that_was_known_of_them():
    with Node() as node:
        call = node.call
        people = ["Ada", "ada", "Bobby", "Bob", "Robert"]
        uuids = {name: str(uuid.UUID(int=number)) for number, name in enumerate(people, 1)}
        call("ExecuteCypher", params=struct(group_id="g", people=people, uuids=uuids), query="""
            UNWIND $people AS name
            CREATE (:Entity {uuid: $uuids[name], group_id: $group_id, name: name});
            MATCH (a {uuid: $uuids['ada']}), (b {uuid: $uuids['Bob']})
            MERGE (a)-[:KNOWS {uuid: $uuids['Bobby'], group_id: $group_id}]->(b)""")

        def found(name):
            words = {"kind": "BM25", "index": "node_name_and_summary"}
            hits = call("Search", group_ids=["g"], query=name, recipe={"retrievers": [words]})
            return [hit.uuid for hit in hits.results]

        def merge(loser, winner):
            return call("MergeEntities", group_id="g", winner_uuid=uuids[winner],
                        loser_uuids=[uuids[loser]], confirm=True)

        dream(call, DEDUP)
        expect(found("Ada"), [uuids["Ada"]])
        expect([merge("ada", "Ada").edges_to_repoint, merge("ada", "Ada").applied], [1, False])
        edges = "MATCH (a)-[r]->(b) RETURN a.name, b.name ORDER BY a.name"
        expect(rows(call, edges), [["Ada", "Bob"], ["ada", "Ada"]])

        merge("Bobby", "Bob")
        expect(list(merge("Bob", "Robert").aliases_to_fold), ["Bob", "Bobby"])
        expect(found("Bobby"), [uuids["Robert"]])


@check
def a_full_record_holds_up_no_dream():
    with Node() as node:
        call = node.call
        for part in range(3):
            uuids = [str(uuid.UUID(int=part * 10_000 + number + 1)) for number in range(10_000)]
            call("ExecuteCypher", params=struct(group_id="g", uuids=uuids, part=part),
                 query="UNWIND $uuids AS uuid CREATE (:Event {uuid: uuid, group_id: $group_id, "
                       "action: 'water the plants', consolidated_at: 1, created_at: $part})")
        dream(call, ABSTRACTION)
        expect(rows(call, "MATCH (p:Procedure) UNWIND p.supporting_facts AS fact "
                          "MATCH (e {uuid: fact}) RETURN e.created_at AS part, count(e) AS facts "
                          "ORDER BY part"), [[1, 10_000], [2, 10_000]])

        call("ExecuteCypher", params=struct(group_id="g", text=" " * ((1 << 20) - 100), uuids=[
            str(uuid.UUID(int=number)) for number in (100_001, 100_002)]),
             query="CREATE (:Old {uuid: $uuids[0], group_id: 'h', created_at: 1, summary: $text}), "
                   "(:Old {uuid: $uuids[1], group_id: 'h', created_at: 1})")
        job = call("TriggerDream", group_id="h", op=DECAY).job_uuid
        eventually(lambda: call("GetDreamStatus", group_id="h", job_uuid=job).state == DONE)
        expect(rows(call, "MATCH (n:Old) RETURN coalesce(n.degradation_tier, 0)"), [[0], [5]])
