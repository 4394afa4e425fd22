"""A memory learns from how it is used, and tells who waits for something."""

import json
import time
import uuid

from dreams import ABSTRACTION, DONE, VERDICT, dream, rows
from harness import REPOSITORY, check, eventually, expect, node_with_models, struct, values

STORY = f"{REPOSITORY}/examples/ada.json"
REUSE_SCORER_TRAIN, REPLAY, REINDEXING, CONTRADICTION = 0, 1, 6, 8


def name(number):
    return str(uuid.UUID(int=number))


@check
def a_subscriber_hears_what_comes_close_to_its_subject():
    with node_with_models("--story", STORY) as (node, models, call):
        told = call("Subscribe", group_id="ada", context_text="Acme")
        others = call("Subscribe", group_id="eve", context_text="Acme")
        subscription = next(told).sub_uuid
        next(others)
        call("AddEpisode", group_id="ada", session_id="chat",
             content=b"I am Ada. I work at Acme and live in Berlin.")
        notification = next(told)
        expect(notification.sub_uuid, subscription)
        found = call("ExecuteCypher", query="MATCH (n {uuid: $uuid}) RETURN n.name",
                     params=struct(group_id="ada",
                                   uuid=str(uuid.UUID(bytes=notification.element_uuid))))
        expect(found.rows[0].values[0].string_value, "Acme")

        call("Unsubscribe", group_id="ada", sub_uuid=subscription)
        for rest in told:  # until the stream ends
            expect(rest.sub_uuid, subscription)


@check
def a_turn_is_learned_from_an_answer_that_is_not_neat():
    fact = {"source": 0, "relation": "LIKES", "target": 1, "fact": "Ada likes tea."}
    answer = json.dumps({"facts": [fact]}, indent=1)
    vague = {"source": 0, "relation": "IS_HAPPY", "target": None, "fact": "Ada is happy."}
    answers = {
        "sentences around it": f"Here is the JSON:\n```json\n{answer}\n```\nDo you need anything else?",
        "reasoning": f"<think>\nIs it {{tea}}?\n</think>\n\n{answer}",
        "the end of reasoning": f"Is it {{tea}}?\n</think>\n\n{answer}",
        "numbers as texts": json.dumps({"facts": [{**fact, "source": "0", "target": "1"}]}),
        "a bare list": json.dumps([fact]),
        "one fact too many": json.dumps({"facts": [vague, fact]}),
    }
    with node_with_models("--story", STORY) as (node, models, call):
        for manner, answer in answers.items():
            models.script({"schema": "Facts", "answer": answer})
            call("AddEpisode", group_id=manner, session_id="chat", content=b"I like tea.")
            facts = eventually(lambda: values(call(
                "ExecuteCypher", query="MATCH ()-[f {group_id: $group_id}]->() WHERE f.fact <> '' RETURN f.fact",
                params=struct(group_id=manner))))
            expect((manner, facts), (manner, [["Ada likes tea."]]))
        models.script({"answer": "Who asks?\n</think>\n\nAda."})
        expect(call("Generate", user="Who likes tea?").text, "Ada.")


@check
def a_fact_with_a_spoilt_history_keeps_no_turn_from_being_learned():
    with node_with_models("--story", STORY) as (node, models, call):
        spoilt = "CgQiAnh4"  # names a turn by two bytes
        for session in "one", "two":
            call("AddEpisode", group_id="g", session_id=session,
                 content=b"I am Ada. I work at Acme and live in Berlin.")
            eventually(lambda: len(rows(call, "MATCH ()-[f:RELATES_TO]->() WHERE f.fact_history <> $spoilt "
                                              "RETURN f.fact", spoilt=spoilt)) == 2)
            # Anybody can write that, and so can a pack.
            rows(call, "MATCH ()-[f:RELATES_TO]->() SET f.fact_history = $spoilt", spoilt=spoilt)
            expect(rows(call, "MATCH ()-[f:RELATES_TO]->() RETURN f.fact_history"), [[spoilt]] * 2)


@check
def a_memory_tidies_itself_and_learns_from_its_use():
    with node_with_models() as (node, models, call):
        models.script({"schema": "ConsolidationVerdict", "answer": json.dumps(VERDICT), "times": 1})
        call("ExecuteCypher",
             params=struct(group_id="g", turns=[name(number) for number in range(100, 120)]),
             query="UNWIND $turns AS uuid "
                   "CREATE (:Episodic {uuid: uuid, group_id: $group_id, name: 'I like tea.'})")
        call("ExecuteCypher",
             params=struct(group_id="g", actions=[[name(10 + number), action] for number, action
                                                  in enumerate(["a", "a", "b", "c", "d"])]),
             query="UNWIND $actions AS done CREATE (:Episodic {uuid: done[0], group_id: $group_id, "
                   "name: 'done', action: done[1], consolidated_at: 1})")
        call("ExecuteCypher", params=struct(group_id="g", one=name(1), two=name(2)),
             query="CREATE (:Entity {uuid: $one, group_id: $group_id, name: 'a red boat'}), "
                   "(:Entity {uuid: $two, group_id: $group_id, name: 'a blue boat'})")
        for _ in range(5):
            found = call("Search", group_ids=["g"], query="boat", recipe={
                "retrievers": [{"kind": "BM25", "index": "node_name_and_summary"}]}).results
            expect(sorted(result.uuid for result in found), [name(1), name(2)])

        for operation in range(REUSE_SCORER_TRAIN, CONTRADICTION + 1):
            dream(call, operation)
        expect(rows(call, "MATCH (p:Preference {group_id: $group_id}) RETURN p.statement"),
               [["likes tea"]])

        procedures = call("FindProcedures", group_id="g").procedures
        expect([procedure.title for procedure in procedures], ["a"])
        call("ReportProcedureOutcome", group_id="g", success=True,
             procedure_uuid=procedures[0].procedure_uuid)
        dream(call, ABSTRACTION)
        expect([procedure.success_count for procedure in
                call("FindProcedures", group_id="g").procedures], [1])

        # What was found together five times belongs together.
        def joined():
            dream(call, REINDEXING)
            return rows(call, "MATCH ({uuid: $one})-[r:SIMILAR_TO]->({uuid: $two}) RETURN r.uuid",
                        one=name(1), two=name(2))
        expect(eventually(joined), [["44212394-ee5a-1a9b-2802-1b59099050b9"]])


@check
def a_dream_of_much_keeps_nobody_waiting():
    with node_with_models("--story", STORY) as (node, models, call):
        models.script({"schema": "ImportanceVerdict", "answer": json.dumps({"importance": 0.5}),
                       "delay": 0.1})
        for group, first, last in (("alpha", 1, 3001), ("beta", 10_001, 10_011)):
            call("ExecuteCypher",
                 params=struct(group_id=group, ids=[name(id) for id in range(first, last)]),
                 query="UNWIND $ids AS id CREATE (:Entity {uuid: id, group_id: $group_id, name: 'x', "
                       f"created_at: {time.time_ns() // 1000}}})")

        def job(group):
            return call("TriggerDream", group_id=group, op=REPLAY).job_uuid

        def state(group, job):
            return call("GetDreamStatus", group_id=group, job_uuid=job).state

        large = job("alpha")
        eventually(lambda: models.requests("chat"))
        small = job("beta")
        call("AddEpisode", group_id="beta", session_id="chat",
             content=b"I am Ada. I work at Acme and live in Berlin.")
        eventually(lambda: state("beta", small) == DONE)
        eventually(lambda: values(call("ExecuteCypher", params=struct(group_id="beta"),
                                       query="MATCH (a)-[f:RELATES_TO]->({name: 'Acme'}) RETURN f.fact")))
        assert state("alpha", large) != DONE, "the others were waiting for it"
