"""Nodes whose cluster has a custodian, and agents with grants."""

import base64
import hashlib
import os
import re

import grpc
from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PrivateKey
from kelbrant.v1 import admin_pb2

import client
from agent import Agent, seal
from harness import (KELBRANT, REPOSITORY, Cluster, FreePort, Node, check, eventually, expect, read,
                     run)

client.SCHEMAS.append(admin_pb2)

TURNS = {"group_id": "home", "session_id": "monday"}


def keygen(directory, *flags):
    """Returns the new identity's did:key, or the custodian's public key."""
    said = run(KELBRANT, "keygen", "--out", directory, *flags).decode()
    return re.search("^(?:did:key|custodian pubkey): (.*)", said, re.MULTILINE)[1]


def granted(name, *flags):
    """A new identity with a grant of the custodian's; returns the names of the two files."""
    did = keygen(name, "--identity")
    run(KELBRANT, "delegate", "--to", did, "--custodian-key", "keys/custodian.key", "--out",
        f"{name}/grant.json", *flags)
    return f"{name}/identity.key", f"{name}/grant.json"


def refusal(call, **fields):
    try:
        call(**fields)
    except grpc.RpcError as error:
        return f"{error.code().name}: {error.details()}"
    return "none"


def follow(page, port):
    """Does what a page of the documentation tells people to type. Returns the lines it prints."""
    steps = "\n".join(re.findall(r"```sh\n(.*?)```", read(f"{REPOSITORY}/docs/{page}").decode(),
                                 re.DOTALL))
    steps = re.sub(r"kelbrant serve((?:.*\\\n)*.*)", r"kelbrant serve --no-ui\1 >log 2>&1 & node=$!",
                   steps).replace("127.0.0.1:50051", port.address)
    os.symlink(f"{REPOSITORY}/examples", "examples")
    said = run("bash", "-ec", f"trap 'kill -9 $node' EXIT\n{steps}", env={
        **os.environ, "KELBRANT_ADDRESS": port.address,
        "PATH": f"{os.path.dirname(KELBRANT)}:/usr/bin:/bin"})
    return said.decode().splitlines()


@check
def the_road_from_a_key_to_an_agent_works_as_printed():
    port = FreePort()
    expect(follow("authorization.md", port)[-1], "Said last: Ada moves to London.")

    custodian = read("keys/custodian.pub").decode().strip()
    with Node("--custodian-pubkey", custodian, port=port) as node:
        agent = Agent("agent/identity.key", "agent/grant.json", node.client.channel)
        agent.Put = None  # the node has kept the grant
        expect(len(agent.GetSessionBuffer(**TURNS).items), 1)
        expect(refusal(node.client.GetSessionBuffer, **TURNS),
               "UNAUTHENTICATED: missing ucan-invocation-bin metadata")
        expect(refusal(agent.GetSessionBuffer, **{**TURNS, "group_id": "work"}),
               "PERMISSION_DENIED: GetSessionBuffer: the caller's capability does not cover this group")

        admin = Agent(*granted("admin", "--command", "/admin/revoke"), node.client.channel)
        admin.Revoke(cid=agent.proofs[0]["cid"])
        assert "is revoked" in refusal(agent.GetSessionBuffer, **TURNS)


@check
def stock_libraries_make_the_same_grants():
    key = Ed25519PrivateKey.from_private_bytes(bytes([1]) * 32)
    grant = seal(key, "ucan/dlg@1.0.0-rc.1", {
        "iss": "did:key:z6Mkon3Necd6NkkyfoGoHxid2znGc59LU3K7mubaRcFbLfLX",
        "aud": "did:key:z6Mko9hTggMwjSTEaJaPUfE6tqcy2xvU6BnNq3e3o8qVBiyH",
        "sub": "did:kelbrant:group:9999721509958787115",  # "alpha"
        "cmd": "/memory", "pol": [], "exp": None, "nbf": None, "meta": {}, "nonce": bytes(16)})
    cid = bytes.fromhex("01711220") + hashlib.sha256(grant).digest()
    expect((len(grant), "b" + base64.b32encode(cid).decode().rstrip("=").lower()),
           (324, "bafyreidk2vwtheopohfoxhvg27mucu3q3s7yqlib4eoeh6a7tcaqfk2w34"))


@check
def a_revoked_grant_ends_on_every_node():
    with Cluster(3, "--tls", "off", "--custodian-pubkey", keygen("keys")) as cluster:
        files = granted("agent", "--command", "/memory", "--group", "home")
        admin = granted("admin", "--command", "/admin")
        channels = [node.client.channel for node in cluster.nodes]
        agents = [Agent(*files, channel) for channel in channels]

        # Whichever node leads the group's shard, the gates of all let the agent pass.
        for agent in agents:
            eventually(lambda: refusal(agent.GetSessionBuffer, **TURNS).startswith(("none", "UNAVAILABLE: not")))
        commands = {"Revoke": "/admin/revoke", "GetLlmUsage": "/admin"}
        # Each passes on what is meant for that one, which checks the agent's right itself.
        def serving():
            return [str(id) for id, agent in enumerate(agents)
                    if refusal(agent.GetSessionBuffer, **TURNS) == "none"]

        def reaches_all(node):
            for channel in channels:
                agent = Agent(*files, channel)
                own = agent.headers
                agent.headers = lambda method: [*own(method), ("kelbrant-node", node)]
                agent.commands = {**agent.commands, "ExportPack": "/memory/pack/export"}

                def export():
                    list(agent.ExportPack(
                        source_group_id="home", content_categories=["PACK_CONTENT_CATEGORY_FACT_EDGE"],
                        manifest_metadata={"title": "Home", "semantic_version": "1.0.0",
                                           "spdx_license": "CC0-1.0", "created_at_us": 1,
                                           "author_dids": [agent.grant["audience"]]}))
                if {refusal(agent.GetSessionBuffer, **TURNS), refusal(export)} != {"none"}:
                    return False
                assert "does not cover" in refusal(agent.GetSessionBuffer,
                                                   **{**TURNS, "group_id": "work"})
            return True

        eventually(lambda: any(reaches_all(node) for node in serving()))

        admins = [Agent(*admin, channel, commands) for channel in channels]
        # The others are asked in the operator's name, and have not seen that grant yet.
        eventually(lambda: list(admins[0].GetLlmUsage().nodes_reported) == [0, 1, 2])
        eventually(lambda: refusal(admins[0].Revoke, cid=agents[0].proofs[0]["cid"]) == "none")
        for agent in agents:
            eventually(lambda: "is revoked" in refusal(agent.GetSessionBuffer, **TURNS))


@check
def an_operator_can_look_at_a_cluster_without_a_majority():
    with Cluster(3, "--tls", "off", "--custodian-pubkey", keygen("keys")) as cluster:
        admin = granted("admin", "--command", "/admin")
        last, *others = cluster.nodes

        def look():
            operator = Agent(*admin, last.client.channel,
                             {"GetClusterStatus": "/admin", "GetLogs": "/admin/logs"})
            return {refusal(operator.GetClusterStatus), refusal(operator.GetLogs)}

        eventually(lambda: look() == {"none"})
        for node in others:
            node.kill()
        # A line every 5 s: by then its copies are too old for all else.
        said = last.output().count("HEARTBEAT")
        eventually(lambda: last.output().count("HEARTBEAT") >= said + 4 * 3)
        expect(look(), {"none"})

        # It may have stored less than it had applied.
        last.kill()
        last.start()
        assert all("caught up with its cluster" in answer for answer in look())
        others[0].start()
        eventually(lambda: look() == {"none"})


@check
def who_holds_a_document_may_read_it():
    custodian = keygen("keys")
    with Cluster(3, "--tls", "off", "--custodian-pubkey", custodian, "--custodian-key",
                 os.path.abspath("keys/custodian.key")) as cluster:
        channels = [node.client.channel for node in cluster.nodes]
        home, work = [[Agent(*files, channel) for channel in channels] for files in (
            granted(group, "--command", "/memory", "--group", group) for group in ("home", "work"))]
        admins = [Agent(*granted("admin", "--command", "/admin"), channel,
                        {"RotateNodeKey": "/admin/keys", "Revoke": "/admin/revoke"})
                  for channel in channels]

        def ask_leader(agents, ask):
            """Asks one after the other, until one does not point to another or lacks a key."""
            def answer():
                for agent in agents:
                    try:
                        return [ask(agent)]
                    except grpc.RpcError as error:
                        if error.code() != grpc.StatusCode.UNAVAILABLE:
                            raise
            return eventually(answer)[0]

        def documents(agent):
            reply = agent.ExecuteCypher(query="MATCH (d:Document) RETURN d.content_did")
            return [row.values[0].string_value for row in reply.rows]

        largest = os.urandom(8 << 20)
        id = ask_leader(home, lambda agent: agent.upload(largest))
        expect(id.hex(), run("b3sum", "--derive-key", "kelbrant:content:v2:binary", "--no-names",
                             given=largest).decode().strip())
        ask_leader(admins, lambda agent: agent.RotateNodeKey(key_id=2))
        reader = ask_leader(work, lambda agent: agent.prove_possession(largest))
        for channel in channels:
            reader.channel = channel
            eventually(lambda: ask_leader([reader], documents) == [reader.grant["subject"]])
        expect(ask_leader(work, documents), [])

        assert refusal(lambda: ask_leader(home, lambda agent: agent.upload(largest + b"x"))).startswith(
            "RESOURCE_EXHAUSTED: AddDocument: document exceeds 8388608 bytes")
        assert refusal(lambda: ask_leader(work, lambda agent: agent.prove_possession(b"guess"))) == (
            "PERMISSION_DENIED: possession proof did not verify")

        # The log tells what to revoke.
        (earned,) = re.findall("outcome=ProofVerified .* grant_cid=(.*)",
                               "".join(node.output() for node in cluster.nodes))
        ask_leader(admins, lambda agent: agent.Revoke(cid=base64.b64decode(earned)))
        eventually(lambda: "is revoked" in refusal(lambda: documents(reader)))


@check
def a_bare_node_takes_documents():
    with Node("--minimal") as node:
        stored = node.client.AddDocument({"header": {"group_id": "home"}}, {"data": b"hello"})
        expect(stored.content_id.hex(), run("b3sum", "--derive-key", "kelbrant:content:v2:text",
                                            "--no-names", given=b"hello").decode().strip())
    run(KELBRANT, "serve", "--minimal", "--data-dir", "other", "--listen", node.address, status=2,
        env={**os.environ, "KELBRANT_DOC_SEAL_KEY": "short"})
