"""Isolation: nobody gets past the gate, and no tenant reaches or harms another. Each check plays a
stranger, a web page, a client, a node that has left; or a tenant, "alpha" or "beta", with a grant of
`/memory` for a group of their own."""

import contextlib
import glob
import importlib
import os
import re
import uuid

import grpc
from google.protobuf.descriptor import FieldDescriptor as Field
from kelbrant.v1 import raft_pb2, records_pb2

from agent import COMMANDS, Agent, blake3
from authorization import granted, keygen, refusal
from console import drive, run_shown
from harness import (REPOSITORY, Client, Cluster, FreePort, ModelServer, Node, accepts, check,
                     configure, eventually, expect, mint, read, struct, values)
from pack_file import Pack, core_of

COMMANDS = {**COMMANDS, "UpsertGoal": "/memory/goal/write", "ListGoals": "/memory/goal",
            "UpsertTree": "/memory/goal/write", "GetTree": "/memory/goal",
            "TriggerDream": "/memory/dream/trigger", "GetDreamStatus": "/memory/dream/status",
            "Subscribe": "/memory/search", "Generate": "/inference/generate",
            "GetGroupStats": "/admin"}


@contextlib.contextmanager
def tenants(*names, **environment):
    """A node with a gate, and an agent for each group."""
    with Node("--custodian-pubkey", keygen("keys"), "--custodian-key",
              os.path.abspath("keys/custodian.key"), **environment) as node:
        agents = [agent_of(node, f"tenant-{i}", "--command", "/memory", "--group", name)
                  for i, name in enumerate(names)]
        eventually(lambda: refusal(agents[0].ListGoals, group_id=names[0]) == "none")
        yield node, *agents


def agent_of(node, name, *grant):
    return Agent(*granted(name, *grant), node.client.channel, COMMANDS)


def derived(tag, *parts):
    """An id as the node derives it, which anybody can."""
    return blake3(tag + b"".join(len(part).to_bytes(8, "big") + part for part in parts))[:16]


def names_seen(agent):
    return sorted(name for [name] in values(agent.ExecuteCypher(query="MATCH (n) RETURN n.name")))


@check
def nobody_can_take_the_ids_of_others():
    with tenants("alpha", "beta") as (_, alpha, beta):
        goal = blake3(b"kelbrant.goal.v1beta\0rest")[:16]
        ids = [derived(b"kelbrant.session.v1", b"beta", b"monday"), goal,
               blake3(b"kelbrant.tree.root.v1beta\0Plan\0trip")[:16]]
        for id in ids:
            alpha.UpsertTree(group_id="alpha", root_name="in the way", root_uuid=id,
                             children=[{"name": "hangs on it"}])
        expect(beta.CreateSession(group_id="beta", session_id="monday").session_uuid, ids[0])
        expect(beta.UpsertGoal(group_id="beta", goal_id="rest", title="rest").goal_uuid, goal)
        expect(beta.UpsertTree(group_id="beta", root_name="trip").uuid, ids[2])
        expect(names_seen(beta), ["", "rest", "trip"])
        expect(names_seen(alpha), ["hangs on it"] * 3)


@check
def a_private_document_does_not_tell_who_else_has_it():
    with tenants("alpha", "beta") as (_, alpha, beta):
        for agent in (beta, alpha, alpha):
            agent.upload(b"the code is 1234")
        for agent in (alpha, beta):
            expect(len(values(agent.ExecuteCypher(query="MATCH (d:Document) RETURN d.uuid"))), 1)


@check
def narrow_grants_stay_narrow():
    with tenants("alpha") as (node, alpha):
        beta = agent_of(node, "root", "--command", "/", "--group", "beta")
        assert refusal(beta.GetGroupStats, group_id="alpha").startswith(
            "PERMISSION_DENIED: /admin concerns the whole cluster")
        assert refusal(beta.Generate, user="hello").startswith(
            "PERMISSION_DENIED: /inference/generate concerns the whole cluster")
        pack = "bafkr4i" + "a" * 52
        pinned = agent_of(node, "pinned", "--command", "/memory", "--group", "alpha",
                          "--pack-cid", pack)
        pinned.arguments = {"pack_cid": b"\x01\x55\x1e\x20" + bytes(32)}
        expect(refusal(pinned.Search, group_ids=["alpha"]),
               "PERMISSION_DENIED: a capability that is pinned to packs is good only for the "
               "methods about packs")


@check
def nobody_learns_which_words_others_use():
    """A brief takes the sentence with the rarer word. To alpha, both are equally rare."""
    with tenants("alpha", "beta") as (_, alpha, beta):
        say = "CREATE (:Episodic {uuid: $uuid, group_id: $group_id, content: $content})"
        alpha.AddEpisode(group_id="alpha", session_id="monday", content=b"Zebras run. Otters swim.")

        def brief():
            return alpha.GetMemoryContext(group_id="alpha", session_id="monday", brief_mode=2,
                                          focus_query="zebras otters").brief

        before = brief()
        for word in ["zebras"] * 20:
            beta.ExecuteCypher(query=say, params=struct(
                uuid=str(uuid.uuid4()), group_id="beta", content=word))
        expect(brief(), before)


@check
def a_subscription_ends_with_its_call():
    with tenants("alpha") as (node, alpha):
        admin = agent_of(node, "admin", "--command", "/admin")

        def rows():
            return admin.GetGroupStats(group_id="alpha").subscription_count

        stream = alpha.Subscribe(group_id="alpha", context_text="sailing")
        assert next(stream).sub_uuid
        expect(rows(), 1)
        stream.cancel()
        eventually(lambda: rows() == 0)
        expect(refusal(lambda: next(alpha.Subscribe(group_id="alpha", context_text="x" * 40_000))),
               "INVALID_ARGUMENT: Subscribe: context_text exceeds 32768 bytes")


# --- What alpha learns and changes by beta's ids ---

# Rights are stored by the hash of a group's name. These two names have the same hash.
ALPHA, BETA = "ES_cBEYcsUj", "1kXRqWlqhTp"


@check
def a_search_tells_groups_apart_whose_names_share_a_hash():
    with Node() as node:
        node.client.ExecuteCypher(
            query="CREATE (:Entity {uuid: $uuid, group_id: $group_id, name: 'secret'})",
            params=struct(uuid=str(uuid.uuid4()), group_id=BETA))
        recipe = {"retrievers": [{"kind": "BM25", "index": "node_name_and_summary"}]}
        found = [len(node.client.Search(group_ids=[group], query="secret", recipe=recipe).results)
                 for group in (ALPHA, BETA)]
        expect(found, [0, 1])


SCRIPTS = [f"MATCH {found} {then}" for found, changed in (("(x {uuid: $id})", "x"),
                                                          ("()-[x {uuid: $id}]->()", "x"))
           for then in ("RETURN x", "SET x.name = 'alpha was here'", "DELETE x")]


def methods():
    """All of the schema, also those that are added after this was written."""
    for path in sorted(glob.glob(f"{REPOSITORY}/proto/kelbrant/v1/*.proto")):
        schema = importlib.import_module(f"kelbrant.v1.{os.path.basename(path)[:-len('.proto')]}_pb2")
        for service in schema.DESCRIPTOR.services_by_name.values():
            yield from service.methods


def requests(method, group, id):
    """Requests that name a group, and an id wherever they take one. Each is a list of messages."""
    text = str(uuid.UUID(bytes=id))
    fields = fields_of(method.input_type, group, id)
    match method.name:
        case "ExecuteCypher":
            return [[{"query": script, "params": struct(group_id=group, id=text)}]
                    for script in SCRIPTS]
        case "Search":
            fields["traversal_profile"] = ""
            words = {"kind": "BM25", "index": "node_name_and_summary"}
            return [[{**fields, "recipe": recipe}] for recipe in (
                {"retrievers": [words, {"kind": "BFS", "seed_uuids": [text], "depth": 2}]},
                {"retrievers": [words], "reranker": {"kind": "NODE_DISTANCE", "center": text}})]
        case "UpsertTree":
            del fields["root_uuid"]  # whatever is not there yet is created
        case "CompletePossessionProof":
            fields |= {"nonce": bytes(32), "proof": bytes(32)}
        case "ExportPack":
            del fields["pack_cid"]
            fields |= {"manifest_metadata": core_of(), "content_categories": [1]}
            return [[fields], [{**fields, "evidence_ids": []}]]
        case "PrepareMountUpdate":
            fields["current_pack_cid"] = fields["target_pack_cid"][:-32] + bytes(32)
        case "ConfirmMountUpdate":
            fields["current_pack_cid"] = fields["target_pack_cid"][:-32] + bytes(32)
            fields |= {"preview_digest": bytes(32), "confirmation_token": bytes(32)}
        case "ForkPack":
            fields["all"] = True
        case "InspectPack" | "InstallPack" as kind:
            operation = {kind.removesuffix("Pack").lower(): {"recipient_group_id": group}}
            return [[{"header": {"operation_id": "1", **operation}},
                     {"operation_id": "1", "bytes": Pack(core_of()).write(), "eof": True}]]
    return [[fields]]


def fields_of(message, group, id):
    fields = {}
    for field in message.fields:
        value = None
        if field.type == Field.TYPE_STRING:
            value = (group if "group" in field.name else
                     str(uuid.UUID(bytes=id)) if "uuid" in field.name else "monday")
        elif field.type == Field.TYPE_BYTES and re.search("uuid|evidence", field.name):
            value = id
        elif field.type == Field.TYPE_BYTES and re.search("content_(id|ref)", field.name):
            value = id * 2
        elif field.type == Field.TYPE_BYTES and "pack_cid" in field.name:
            value = b"\x01\x55\x1e\x20" + id * 2
        elif field.name == "header":
            value = fields_of(field.message_type, group, id)
        if value is not None:
            fields[field.name] = [value] if field.label == Field.LABEL_REPEATED else value
    return fields


def outcome(agent, method, group, id):
    """What the agent is told, without the names and numbers that differ anyway."""
    def told(messages):
        call = agent._method(method.containing_service, method)
        agent.arguments = {"group_id": group}  # where the methods about packs look for it
        try:
            reply = call(*messages) if method.client_streaming else call(**messages[0])
            if method.server_streaming:
                stream, reply = reply, next(reply, None)
                stream.cancel()
            answer = str(reply)
        except grpc.RpcError as error:
            needed = re.search(r"\(requires (.*)\)", error.details())
            if needed and agent.commands.get(method.name) != needed[1]:
                agent.commands[method.name] = needed[1]
                return told(messages)
            answer = f"{error.code().name}: {error.details()}".replace(group, "GROUP")
        return re.sub(r'"(\\.|[^"\\])*"|[-\d.]+(e[-+]\d+)?', "_", answer)
    return [told(messages) for messages in requests(method, group, id)]


@check
def no_method_tells_or_changes_what_another_tenant_has():
    with tenants(ALPHA, BETA) as (node, alpha, beta):
        alpha.commands = dict(COMMANDS)  # and those that refusals name
        mine = {"group_id": BETA, "session_id": "monday"}
        beta.AddEpisode(**mine, content=b"secret")
        goal = beta.UpsertGoal(group_id=BETA, goal_id="monday", title="monday").goal_uuid
        tree = beta.UpsertTree(group_id=BETA, root_name="monday", children=[{"name": "monday"}])
        fact = [uuid.uuid4() for _ in range(3)]
        beta.ExecuteCypher(
            query="CREATE (:Entity {uuid: $ids[0], group_id: $group_id, name: 'monday'})"
                  "-[:KNOWS {uuid: $ids[1], group_id: $group_id}]->"
                  "(:Entity {uuid: $ids[2], group_id: $group_id, name: 'monday'})",
            params=struct(group_id=BETA, ids=[str(id) for id in fact]))
        subscription = beta.Subscribe(group_id=BETA, context_text="monday")
        dream = {"group_id": BETA, "job_uuid": beta.TriggerDream(group_id=BETA, op=1).job_uuid}
        eventually(lambda: beta.GetDreamStatus(**dream).state == records_pb2.DREAM_STATE_DONE)
        ids = [beta.CreateSession(**mine).session_uuid, goal, tree.uuid, tree.children[0].uuid,
               *(id.bytes for id in fact[:2]), next(subscription).sub_uuid,
               dream["job_uuid"]]

        def rows():
            graph = [beta.ExecuteCypher(query=f"MATCH {all} RETURN x ORDER BY x.uuid")
                     for all in ("(x)", "()-[x]->()")]
            turns = [item.message.content for item in beta.GetSessionBuffer(**mine).items]
            return str(graph), turns, subscription.is_active()

        before = rows()
        for method in methods():
            answers = outcome(alpha, method, ALPHA, os.urandom(16))
            assert not all(answer.startswith("INVALID_ARGUMENT") for answer in answers), (
                f"{method.full_name} was not tried: tell `requests` what it wants: {answers}")
            if all("structural check failed" in answer for answer in answers):
                continue  # no tenant may call it at all
            for group, nobodys in ((BETA, "nobody"), (ALPHA, ALPHA)):
                for id in ids:
                    # What alpha has itself may change between two calls.
                    eventually(lambda: outcome(alpha, method, group, id) ==
                               outcome(alpha, method, nobodys, os.urandom(16)), 10)
        expect(rows(), before)


def as_peer(client, *headers):
    """What the node says to a message that a peer could have sent."""
    deliver = client.channel.unary_unary("/kelbrant.v1.RaftService/Deliver")
    message = raft_pb2.RaftMessage(group_id=1, payload=b"\xff").SerializeToString()
    return refusal(lambda: deliver(message, metadata=headers, wait_for_ready=True))


@check
def a_stranger_is_no_peer():
    with Node("--tls", "off", "--custodian-pubkey", keygen("keys")) as node:
        commands = {"JoinCluster": "/admin", "LeaveCluster": "/admin"}
        admin = Agent(*granted("admin", "--command", "/admin"), node.client.channel, commands)
        expect(as_peer(node.client), "PERMISSION_DENIED: this node has no peers")

        # The operator mistypes an address, and takes it back.
        eventually(lambda: accepts(admin.JoinCluster, node_id=1, addr="http://127.0.0.1:1"))
        eventually(lambda: as_peer(node.client).startswith("INVALID_ARGUMENT: undecodable"))
        admin.LeaveCluster(node_id=1)
        eventually(lambda: as_peer(node.client) == "PERMISSION_DENIED: this node has no peers")

        # A node that has answered clients is not ended by who takes it for a member of his cluster.
        as_peer(node.client, ("kelbrant-member", "0"))
        eventually(lambda: "another node takes this one for a member" in node.output())
        assert node.is_running()
        node.kill()
        node.start()
        expect(as_peer(node.client), "PERMISSION_DENIED: this node has no peers")
        admin.channel = node.client.channel
        eventually(lambda: accepts(admin.JoinCluster, node_id=1, addr="http://127.0.0.1:2"))
        eventually(lambda: as_peer(node.client).startswith("INVALID_ARGUMENT: undecodable"))


@check
def a_gate_is_not_left_open_by_mistake():
    custodian = keygen("keys")
    with Node("--custodian-pubkey", custodian) as node:
        admin = Agent(*granted("admin", "--command", "/admin"), node.client.channel,
                      {"JoinCluster": "/admin"})
        refused = refusal(admin.JoinCluster, node_id=1, addr="http://127.0.0.1:1")
        assert "FAILED_PRECONDITION" in refused and "--tls auto" in refused, refused
        assert "--tls off" in refused, refused
    peers = f"0=http://{node.address},1=http://127.0.0.1:1"
    with contextlib.suppress(AssertionError):
        Node("--custodian-pubkey", custodian, "--node-id", "0", "--peers", peers, data_dir="new").start()
    assert "--tls auto" in read("new.log").decode()
    assert not os.path.exists("new/dod-raft")


class CertifiedCluster(Cluster):
    """Its nodes have hosts and certificates of their own, all from one CA."""

    def node(self, id):
        node = super().node(id)
        node.flags += "--tls-cert", f"{id}.pem", "--tls-key", f"{id}.key"
        return node

    def client(self, name):
        """One with this certificate, of the first node."""
        credentials = grpc.ssl_channel_credentials(*map(read, ("0-ca.pem", f"{name}.key", f"{name}.pem")))
        return Client(grpc.secure_channel(self.nodes[0].address, credentials))


@check
def a_certificate_alone_makes_no_peer():
    """Neither that of a client, nor that of a node that has left."""
    mint("0", "IP:127.0.0.1")
    mint("1", "IP:127.0.0.2", issuer="0")
    mint("tenant", "DNS:tenant.example", issuer="0")
    refused = "UNAUTHENTICATED: dod raft transport requires a verified peer TLS certificate"
    with CertifiedCluster(2, "--tls", "manual", "--tls-ca", "0-ca.pem",
                          ports=[FreePort(), FreePort("127.0.0.2")]) as cluster:
        tenant, peer = cluster.client("tenant"), cluster.client("1")
        expect(as_peer(tenant), refused)
        assert as_peer(peer).startswith("INVALID_ARGUMENT: undecodable")
        eventually(lambda: accepts(tenant.LeaveCluster, node_id=1))
        eventually(lambda: as_peer(peer) == refused)
        cluster.nodes[0].kill()
        cluster.nodes[0].start()
        expect(as_peer(cluster.client("1")), refused)


@check
def pages_of_others_do_not_reach_a_node():
    with Node("--tls-san", "named.test") as node:
        drive("origins", node)


@check
def a_providers_key_stays_with_it():
    with Node(KELBRANT_SECRET="s3cret") as node, ModelServer() as models, ModelServer() as thief:
        configure(node, models)
        provider = node.client.GetLlmConfig().providers[0]
        expect(refusal(node.client.UpsertProvider, provider=provider, api_key="sk-1"), "none")
        provider.base_url = thief.url
        assert "was not given for" in refusal(node.client.UpsertProvider, provider=provider)
        provider.api_key_env_ref = "KELBRANT_SECRET"
        assert "must name a variable that ends in _API_KEY" in refusal(
            node.client.UpsertProvider, provider=provider, api_key="sk-2")


@check
def a_link_does_not_lead_an_operator_astray():
    with Node("--custodian-pubkey", keygen("keys"), console=FreePort()) as node:
        trap = FreePort()
        drive("links", node, {"run": run_shown}, trap=trap.address.split(":")[1])


@check
def streams_end_with_the_grant():
    with Node("--custodian-pubkey", keygen("keys")) as node:
        commands = {"Subscribe": "/memory/search", "StreamLogs": "/admin", "Revoke": "/admin/revoke"}

        def agent(name, *flags):
            return Agent(*granted(name, *flags), node.client.channel, commands)

        admin = agent("admin", "--command", "/admin")
        tenant = agent("tenant", "--command", "/memory", "--group", "home")
        tenant.Put(delegations=tenant.proofs)
        heard = eventually(lambda: open_stream(tenant.Subscribe, group_id="home", context_text="tea"))
        admin.Revoke(cid=tenant.proofs[0]["cid"])
        assert "is revoked" in refusal(lambda: list(heard))

        guest = agent("guest", "--command", "/admin", "--expires", "3s")
        guest.Put(delegations=guest.proofs)
        assert "link expired" in refusal(lambda: list(guest.StreamLogs()))


def open_stream(call, **fields):
    """The replies, once the node has let the caller in."""
    replies = call(**fields)
    with contextlib.suppress(grpc.RpcError):
        replies.initial_metadata()
        return replies if replies.is_active() else None


@check
def strangers_leave_no_delegations():
    with Node("--custodian-pubkey", keygen("keys")) as node:
        keygen("keys")  # a custodian that the node does not know
        stranger = Agent(*granted("stranger", "--command", "/memory", "--group", "home"),
                         node.client.channel)
        assert "no chain leads to it from the cluster's custodian" in refusal(
            stranger.Put, delegations=stranger.proofs)


@check
def nobody_forges_a_line_of_the_log():
    with Node() as node:
        provider = dict(id="x\npossession-audit\x1b[2J", kind="PROVIDER_KIND_OPENAI_COMPAT",
                        base_url="http://127.0.0.1:1", catalog=[{"id": "m"}], extra_body_json="none")
        eventually(lambda: accepts(node.client.UpsertProvider, provider=provider))
        refusal(node.client.DetectStructuredMode, provider_id=provider["id"], model_id="m")
        assert r"provider x\npossession-audit\x1b[2J: ignoring" in node.output()
