"""A node as people start it and as agents use it."""

import functools
import os
import re
import shutil
import socket
import subprocess
import types
import uuid
from concurrent.futures import ThreadPoolExecutor

import grpc

from harness import (KELBRANT, REPOSITORY, Client, FreePort, Node, check, connect, eventually,
                     expect, mint, read, run, struct)


# A network namespace, in which the fixed addresses of the README are free.
OWN_NETWORK = ["unshare", "--map-root-user", "--net", "sh", "-ec",
               'PATH=$PATH:/usr/sbin ip link set lo up; exec "$@"', "sh"]


def follow_readme(address, **environment):
    """The first memory, and then the first agent."""
    readme, interface = (read(f"{REPOSITORY}/{page}").decode() for page in ("README.md", "docs/api.md"))
    for page, example in (readme, "ada"), (interface, "answer"):
        assert read(f"{REPOSITORY}/examples/{example}.py").decode() in page
    (steps,) = re.findall(r"```sh\n(tools/stand-in.*?)```", readme, re.DOTALL)
    (told,) = re.findall(r"```\n(Today: .*?)```", readme, re.DOTALL)
    (question, answer), = re.findall(r"```sh\n(python3 examples/answer.py\n)```\n```\n(.*?)```", interface,
                                     re.DOTALL)
    for folder in "examples", "tools":
        shutil.copytree(f"{REPOSITORY}/{folder}", folder)
    with Node(port=types.SimpleNamespace(address=address, within=())):
        said = run("sh", "-ec", f"trap 'kill $!' EXIT\n{steps}{question}",
                   env={**os.environ, "PATH": "/usr/bin:/bin", **environment})
        assert said.decode().endswith(told + answer), said


@functools.partial(check, prefix=OWN_NETWORK)
def the_readme_works_as_printed():
    follow_readme("127.0.0.1:50051")


@functools.partial(check, prefix=OWN_NETWORK)
def the_readme_works_with_the_other_port_that_it_proposes():
    readme = read(f"{REPOSITORY}/README.md").decode()
    (address,) = re.findall(r"run LISTEN=(\S+)", readme)
    assert f"export KELBRANT_ADDRESS={address}" in readme
    follow_readme(address, KELBRANT_ADDRESS=address)


@check
def make_run_starts_a_node():
    address = FreePort()
    with subprocess.Popen(["make", "-C", REPOSITORY, "run", f"DATA_DIR={os.getcwd()}/data",
                           f"LISTEN={address.address}"], stdout=subprocess.PIPE,
                          stderr=subprocess.STDOUT, text=True) as make:
        try:
            assert any(f"listening on {address.address}" in line for line in make.stdout)
            expect(connect(address.address).ListGoals(group_id="g").goals[:], [])
        finally:
            make.terminate()


@check
def what_was_confirmed_outlives_a_kill():
    group = {"group_id": "g"}
    session = {**group, "session_id": "s"}

    def read_back(client):
        goals = client.ListGoals(**group).goals
        turns = client.GetSessionBuffer(**session).items
        return (client.GetTree(**group, root_uuid=tree.uuid), sorted(map(str, goals)),
                [(turn.seq, turn.message) for turn in turns],
                client.ExecuteCypher(query="MATCH (n:Item) RETURN n.uuid, n.size").rows[:])

    with Node() as node:
        client = node.client
        client.CreateSession(**session)
        for number in range(3):
            client.AddEpisode(**session, content=b"turn %d" % number)
        client.CloseSession(**session)
        tree = client.UpsertTree(**group, label="Plan", root_name="trip",
                                 children=[{"name": "pack"}, {"name": "leave"}])
        client.AddChild(**group, parent_uuid=tree.uuid, label="Plan", name="arrive")
        goal = client.UpsertGoal(**group, goal_id="1", title="Rest", status="open")
        client.UpdateGoalStatus(**group, goal_uuid=goal.goal_uuid, status="done")
        client.ExecuteCypher(query="CREATE (:Item {uuid: $uuid, size: 3})",
                             params=struct(uuid=str(uuid.uuid4())))
        before = read_back(client)
        tree_now, goals, turns, items = before
        expect([child.name for child in tree_now.children], ["pack", "leave", "arrive"])
        expect((len(goals), "done" in goals[0], len(turns), len(items)), (1, True, 3, 1))
        for _ in range(2):
            node.kill()
            node.start()
            expect(read_back(node.client), before)


@check
def reads_are_answered_while_writes_wait():
    items = struct(uuids=[str(uuid.uuid4()) for _ in range(50_000)])
    with Node() as node, ThreadPoolExecutor(301) as callers:
        def add(number):
            turn = node.client.AddEpisode(group_id="g", session_id=str(number), content=b"x")
            return turn.episode_uuid

        script = callers.submit(node.client.ExecuteCypher, params=items,
                                query="UNWIND $uuids AS uuid CREATE (:Item {uuid: uuid})")
        turns = [callers.submit(add, number) for number in range(300)]
        reads = 0
        while not script.done():
            node.client.GetSessionBuffer(group_id="g", session_id="none")
            reads += 1
        assert reads > 0
        script.result()
        expect(len({turn.result() for turn in turns}), 300)


@check
def a_wrong_start_says_why_and_harms_nothing():
    with Node() as node:
        for flags, status, message in (
                (["--data-dir", "new", "--listen", "localhost:1"], 2,
                 "invalid --listen address \"localhost:1\": invalid socket address syntax: this takes an IP "
                 "address and a port, as 127.0.0.1:50051\n"),
                (["--data-dir", "new", "--tls", "manual"], 2, "--tls manual requires --tls-cert\n"),
                (["--data-dir", "other", "--listen", node.address], 1,
                 f"failed to bind {node.address}: Address already in use\n"),
                (["--data-dir", "data", "--listen", node.address], 1,
                 "raft cluster bring-up failed: opening the raft group in data/dod-raft: raft storage: "
                 "open dod store: locked: "),
                (["--data-dir", "new", "--listen", "127.0.0.1:1", "--node-id", "0"], 1, "raft cluster "
                 "bring-up failed: --peers must list this cluster's members in cluster mode\n")):
            second = subprocess.run([KELBRANT, "serve", *flags], capture_output=True, text=True)
            expect((second.returncode, f"Z kelbrant serve: {message}" in second.stderr),
                   (status, True))
        assert not os.path.exists("new") and not os.path.exists("other")
        node.client.ListGoals(group_id="g")


@functools.partial(check, prefix=["unshare", "--map-root-user", "--pid", "--fork"])
def a_node_that_is_the_first_process_of_a_container_ends_when_asked():
    for signal, status in ("INT", 130), ("TERM", 143):
        run("unshare", "--pid", "--fork", "--kill-child", "sh", "-c",
            f'while kill -{signal} 1; do sleep 0.1; done & exec "$@"', "sh",
            KELBRANT, "serve", "--no-ui", "--data-dir", "data", "--listen", "127.0.0.1:0",
            status=status, timeout=60)


@check
def an_exported_configuration_changes_nothing():
    run(KELBRANT, "config", "export", "--out", "exported.yaml")
    with Node("--config", "exported.yaml") as node:
        said = eventually(lambda: "listening on" in node.output() and node.output())
    assert "config: loaded exported.yaml (0 setting(s) applied)" in said, said
    expect(said.count("config: warning: "), 8)


@check
def a_node_with_tls_speaks_nothing_else():
    mint("node")
    manual = ["--tls", "manual", "--tls-cert", "node.pem", "--tls-key", "node.key"]
    for flags, ca in ((["--minimal", *manual], "node-ca.pem"),
                      (["--tls", "auto"], "data/tls/ca.crt")):
        with Node(*flags) as node:
            trust = grpc.ssl_channel_credentials(read(ca))
            Client(grpc.secure_channel(node.address, trust)).ListGoals(group_id="g")
            with socket.create_connection(node.address.split(":")) as plain:
                plain.sendall(b"PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" + bytes(3) + b"\4" + bytes(5))
                assert not plain.recv(100).startswith(bytes(2)), "it answered in plaintext"
