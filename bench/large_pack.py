#!/usr/bin/python3 -B
"""Measures how long a large group takes to share a pack: the time of each step, from the first
record to the removal of the pack on another node.

    bench/large_pack.py BUILD_DIR DIR [PEOPLE]

Each of the people knows two others. The program fails if anything of them is missing on the way.
"""

import contextlib
import os
import sys
import time
from uuid import UUID

REPOSITORY = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
os.environ["KELBRANT_BUILD"] = os.path.abspath(sys.argv[1])
sys.path += [f"{REPOSITORY}/.ci/checks", f"{REPOSITORY}/examples"]

from kelbrant.v1 import pack_pb2  # noqa: E402

from authorization import granted, keygen  # noqa: E402
from harness import Node, expect, struct  # noqa: E402
from pack import cid_of_file, export, sign, upload, words  # noqa: E402
from pack_install import agent_of  # noqa: E402
from pack_life import pinned  # noqa: E402

PAGE = 2_500
FACTS = 2  # of each person
CREATE_PEOPLE = """
    UNWIND $rows AS row
    CREATE (:Entity {uuid: row[0], group_id: 'home', name: row[1], summary: row[2]})"""
CREATE_FACTS = """
    UNWIND $rows AS row MATCH (a {uuid: row[1]}), (b {uuid: row[2]})
    MERGE (a)-[fact:RELATES_TO {uuid: row[0], group_id: 'home', name: 'KNOWS', fact: row[3]}]->(b)"""


@contextlib.contextmanager
def step(name):
    start = time.monotonic()
    yield
    print(f"{name:<50} {time.monotonic() - start:8.2f} s", flush=True)


def id_of(number):
    return str(UUID(int=number + 1))


def write(agent, people):
    def run(script, count, row):
        for start in range(0, count, PAGE):
            rows = [row(number) for number in range(start, min(start + PAGE, count))]
            agent.ExecuteCypher(query=script, params=struct(rows=rows))

    def fact(number):
        one, other = number % people, (number % people + 1 + number // people * 7) % people
        return [id_of(people + number), id_of(one), id_of(other), f"Person {one} met person {other}."]

    run(CREATE_PEOPLE, people, lambda number: [
        id_of(number), f"Person {number}", f"Number {number} lives in house {number * 7919 % people}."])
    run(CREATE_FACTS, FACTS * people, fact)


def main(people=100_000):
    people = int(people)
    records = people + FACTS * people
    custodian = keygen("keys")
    identity = granted("agent", "--command", "/memory", "--group", "home")

    def node(name):
        return Node("--custodian-pubkey", custodian, data_dir=name)

    with node("home") as home:
        agent = agent_of(home, identity)
        did = agent.grant["audience"]
        with step(f"write {people:,} people and {FACTS * people:,} facts"):
            write(agent, people)
        with step("export"):
            data = export(agent, content_categories=["PACK_CONTENT_CATEGORY_ENTITY_TOPIC",
                                                     "PACK_CONTENT_CATEGORY_FACT_EDGE"],
                          manifest_metadata={"title": "People", "semantic_version": "1.0.0",
                                             "spdx_license": "CC0-1.0", "author_dids": [did],
                                             "created_at_us": 1})
    with step(f"sign {len(data) / 1e6:.1f} MB"):
        data = sign(data, agent.key, did)

    with node("away") as away:
        agent = agent_of(away, identity)
        with step("install on a new node"):
            pack = agent.InstallPack(*upload(data, "install", "home"))
        expect((pack.state, pack.record_count), (pack_pb2.PACK_STATE_READY, records))
        with step("mount"):
            agent.MountPack(group_id="home", pack_cid=pack.pack_cid)
        with step("search"):
            found = agent.Search(**words(f"Person {people - 1}", "home")).results
        expect({hit.pack.pack_cid for hit in found}, {cid_of_file(data)})
        with step("fork"):
            fork = agent.ForkPack(group_id="home", pack_cid=pack.pack_cid, operation_id="fork", all=True)
        expect(fork.records_forked, records)
        agent.UnmountPack(group_id="home", pack_cid=pack.pack_cid)
        with step("remove"):
            removed = pinned(pack.pack_cid, away.client.channel).RemovePack(
                pack_cid=pack.pack_cid, operation_id="remove")
        expect(removed.state, pack_pb2.PACK_STATE_TOMBSTONED)
        found = agent.Search(**words(f"Person {people - 1}", "home")).results
        expect([hit.HasField("pack") for hit in found], [False] * 10)


os.makedirs(sys.argv[2], exist_ok=True)
os.chdir(sys.argv[2])
main(*sys.argv[3:])
