"""Packs that clients upload, on nodes that may die."""

import copy
import os
import random
import threading
import time
from uuid import uuid4

import grpc
from kelbrant.v1 import pack_pb2

from authorization import granted, keygen, refusal
from harness import Node, check, eventually, expect, struct
from pack import COMMANDS, upload
from pack_file import Pack, core_of, sign

from agent import Agent

INSTALLED = "FAILED_PRECONDITION: pack is already installed"


def id_of(number):
    return number.to_bytes(16, "big")


def signed_pack(author, nodes, edges):
    """The file of a new pack: no two have the same texts."""
    records = [pack_pb2.PackNode(local_id=id_of(number), labels=["Person"], name=f"person {number}",
                                 summary=os.urandom(100).hex()) for number in range(nodes)]
    records += [pack_pb2.PackEdge(local_id=id_of(nodes + number), edge_type="KNOWS",
                                  source_local_id=id_of(number),
                                  target_local_id=id_of((number + 1) % nodes), fact="They met.")
                for number in range(edges)]
    return sign(Pack(core_of(author.key), records).write(), author.key)


def agent_of(node, files):
    agent = Agent(*files, node.client.channel, COMMANDS)
    eventually(lambda: refusal(agent.Put, delegations=agent.proofs) == "none")
    return agent


class GatedNode(Node):
    """With an agent of the group `home`."""

    def __init__(self, **options):
        super().__init__("--custodian-pubkey", keygen("keys"), **options)
        self.identity = granted("agent", "--command", "/memory", "--group", "home")

    def wait(self):
        super().wait()
        self.agent = agent_of(self, self.identity)

    def install(self, data, **limits):
        return self.agent.InstallPack(*upload(data, "install", "home", **limits))

    def staged(self):
        """The files that wait; the walk through the catalog notes there where it is."""
        directory = f"{self.data_dir}/packs/staging"
        names = os.listdir(directory) if os.path.exists(directory) else []
        return [name for name in names if not name.startswith(".reconcile")]


@check
def an_uploaded_pack_is_installed_once():
    with GatedNode() as node:
        data = signed_pack(node.agent, 600, 10)
        found = node.agent.InspectPack(*upload(data, "inspect", "home"))
        expect(found.verification, pack_pb2.PACK_VERIFICATION_STATUS_VERIFIED)
        expect(found.total_bytes, len(data))

        damaged = bytearray(data)
        damaged[len(data) // 2] ^= 1
        assert refusal(node.install, data=bytes(damaged)) != "none"
        expect(refusal(node.install, data=data, max_bytes=100),
               "RESOURCE_EXHAUSTED: pack resource limit exceeded")
        expect(refusal(node.install, data=data, expected_pack_cid=bytes(36)),
               "FAILED_PRECONDITION: Radizezur CID mismatch")
        expect(node.staged(), [])

        pack = node.install(data)
        expect((pack.state, pack.installed_through_ordinal, pack.source_url, pack.pack_cid),
               (pack_pb2.PACK_STATE_READY, 3, "local-stream", found.pack_cid))
        expect(node.staged(), [])
        expect(refusal(node.install, data=data), INSTALLED)


@check
def transfers_that_stop_half_way_keep_nobody_out():
    with GatedNode() as node:
        for _ in range(3):
            node.agent.ExecuteCypher(
                query="UNWIND $rows AS row CREATE (:Entity {uuid: row[0], group_id: 'home', "
                      "summary: row[1]})",
                params=struct(rows=[[str(uuid4()), os.urandom(30_000).hex()] for _ in range(40)]))
        reader = copy.copy(node.agent)  # one that takes nothing ahead
        reader.channel = grpc.insecure_channel(
            node.address, [("grpc.enable_http_proxy", 0), ("grpc.http2.bdp_probe", 0)])
        ask_for_pack = lambda: reader.ExportPack(
            source_group_id="home", content_categories=["PACK_CONTENT_CATEGORY_ENTITY_TOPIC"],
            manifest_metadata=core_of())
        unread = [ask_for_pack() for _ in range(4)]
        for chunks in unread:
            next(chunks)
        expect(refusal(lambda: list(ask_for_pack())), "none")

        data = signed_pack(node.agent, 10, 0)
        is_over = threading.Event()

        def begin():
            yield pack_pb2.PackChunk(**next(upload(data, "install", "home")))
            is_over.wait()

        install = node.agent.channel.stream_unary(
            "/kelbrant.v1.PackService/InstallPack", pack_pb2.PackChunk.SerializeToString,
            pack_pb2.InstalledPack.FromString)
        stopped = [install.future(begin(), timeout=120, metadata=node.agent.headers("InstallPack"))
                   for _ in range(4)]
        expect({call.details() for call in stopped}, {"The request message has stalled."})
        is_over.set()
        # The callers get the error a moment before the node frees their staging space.
        eventually(lambda: not node.staged())
        expect(node.install(data).state, pack_pb2.PACK_STATE_READY)
        expect({refusal(lambda: list(chunks)).split(":")[0] for chunks in unread}, {"CANCELLED"})
        expect(refusal(lambda: list(ask_for_pack())), "none")


@check
def an_install_ends_however_often_its_node_dies():
    with GatedNode() as node:
        started = time.monotonic()
        node.install(signed_pack(node.agent, 3000, 1000))
        usual = time.monotonic() - started
        for _ in range(6):
            data = signed_pack(node.agent, 3000, 1000)
            caller = threading.Thread(target=refusal, args=[node.install], kwargs={"data": data})
            caller.start()
            time.sleep(random.uniform(0, usual))
            node.kill()
            caller.join()
            node.start()
            # The node may already have resumed the installation by itself.
            eventually(lambda: is_installed(node, data))
        eventually(lambda: node.staged() == [], 200)


def is_installed(node, data):
    try:
        return node.install(data).state == pack_pb2.PACK_STATE_READY
    except grpc.RpcError as error:
        assert error.code() in (grpc.StatusCode.UNAVAILABLE, grpc.StatusCode.FAILED_PRECONDITION), error
        return error.details() == "pack is already installed"
