"""Dreams find what is there, once, and change nothing when models or nodes fail."""

import json
import uuid

from harness import (Cluster, ModelServer, Node, accepts, check, configure, eventually, expect,
                     node_with_models, struct, values)

CONSOLIDATION, ABSTRACTION, CONTRADICTION = 2, 3, 8
DONE, FAILED = 3, 4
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


def leads(node):
    """Whether it takes writes of the group. The others refuse."""
    return accepts(node.client.ExecuteCypher, params=struct(group_id="g"),
                   query="UNWIND [] AS uuid CREATE (:Item {uuid: uuid})")


@check
def another_node_finishes_a_dream():
    with ModelServer() as models, Cluster(3, "--owner-shards", "1") as cluster:
        configure(cluster.nodes[0], models)
        call = cluster.call
        # Whoever leads the shard has to know of the model.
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
        # A shard dreams one thing after another, so this one ends after the model has answered.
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
