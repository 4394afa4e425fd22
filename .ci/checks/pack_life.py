"""Installs and removals of packs that are cut short."""

import time
from concurrent.futures import ThreadPoolExecutor
from uuid import uuid4

import grpc
from kelbrant.v1 import pack_pb2

from authorization import granted, keygen, refusal
from faults import expect_equal_replicas
from harness import Cluster, check, eventually, expect, leader_named_by, struct
from pack import COMMANDS, cid_of_file, cid_text, upload, words
from pack_install import GatedNode, signed_pack
from pack_use import install, version

from agent import Agent

READY, DELETING, TOMBSTONED = (pack_pb2.PackState.Value(f"PACK_STATE_{name}")
                               for name in ("READY", "DELETING", "TOMBSTONED"))


def pinned(cid, channel):
    """An agent with all rights to this one pack."""
    name = cid_text(cid)
    agent = Agent(*granted(f"pack-{name}", "--command", "/memory/pack", "--group", "home",
                           "--pack-cid", name), channel, COMMANDS)
    agent.arguments = {"pack_cid": cid}
    return agent


@check
def a_removed_pack_stays_removed():
    with GatedNode() as node:
        data = signed_pack(node.agent, 5000, 0)
        cid = cid_of_file(data)
        expect(node.install(data).state, READY)
        removal = {"pack_cid": cid, "operation_id": "remove"}
        expect(refusal(node.agent.RemovePack, **removal),
               "PERMISSION_DENIED: Pack CID is outside caller authority")

        # The node dies as soon as the removal has begun, and nobody asks for it again.
        owner = pinned(cid, node.client.channel)
        state = lambda: owner.GetPack(pack_cid=cid, operation_id="get").state
        expect(state(), READY)
        with ThreadPoolExecutor() as pool:
            pool.submit(refusal, owner.RemovePack, **removal)
            eventually(lambda: state() != READY)
            node.kill()
        node.start()
        owner.channel = node.client.channel
        eventually(lambda: state() == TOMBSTONED, seconds=180)
        expect(owner.RemovePack(**removal).state, TOMBSTONED)
        expect(refusal(node.install, data=data), "FAILED_PRECONDITION: pack is not ready")


@check
def a_large_pack_goes_while_others_write():
    with GatedNode() as node:
        agent = node.agent
        data = signed_pack(agent, 30_000, 30_000)
        cid = cid_of_file(data)
        expect(node.install(data).state, READY)
        owner = pinned(cid, node.client.channel)
        longest, note = 0, str(uuid4())
        with ThreadPoolExecutor() as pool:
            removal = pool.submit(owner.RemovePack, pack_cid=cid, operation_id="remove")
            while not removal.done():
                begin = time.monotonic()
                agent.ExecuteCypher(query="MERGE (n:Note {uuid: $uuid, group_id: $group_id}) "
                                          "SET n.read = true", params=struct(uuid=note, group_id="home"))
                longest = max(longest, time.monotonic() - begin)
        expect(removal.result().state, TOMBSTONED)
        # The removal itself takes longer by far.
        assert longest < 5, longest


@check
def no_wipe_takes_anything_of_a_pack():
    with GatedNode() as node:
        cid = install(node, version(node.agent, 1, "Bake it."))
        node.agent.MountPack(group_id="home", pack_cid=cid)
        operator = Agent(*granted("operator", "--command", "/admin"), node.client.channel,
                         dict.fromkeys(["WipeNamespace", "WipeData"], "/admin"))
        for group in ("", f"pack:{cid_text(cid)}"):
            expect(refusal(operator.WipeNamespace, group_id=group, confirm=True),
                   "FAILED_PRECONDITION: shard 1 holds records of installed packs, which no wipe "
                   "deletes; remove those packs first")
        operator.WipeData(category="WIPE_CATEGORY_POSTINGS", confirm=True)
        hit, = node.agent.Search(**words("pie", "home")).results
        expect(hit.pack.pack_cid, cid)


@check
def installs_and_removals_go_on_with_the_next_leader():
    with Cluster(3, "--tls", "off", "--custodian-pubkey", keygen("keys")) as cluster:
        files = granted("agent", "--command", "/memory", "--group", "home")
        agents = [Agent(*files, node.client.channel, COMMANDS) for node in cluster.nodes]
        asked = None  # the node that an upload waits for

        def install(id, data):
            """Returns the pack's row, or the leader that the node names instead."""
            nonlocal asked
            time.sleep(1)  # a node takes only so many a minute
            asked = id
            try:
                return agents[id].InstallPack(*upload(data, "install", "home")), None
            except grpc.RpcError as error:
                if not cluster.nodes[id].is_running():
                    return None, None
                assert error.code() in (grpc.StatusCode.UNAVAILABLE,
                                        grpc.StatusCode.FAILED_PRECONDITION), error
                return None, leader_named_by(error)

        def is_sent_on():
            """Whether the first node names another one, which then takes the pack."""
            data = signed_pack(agents[0], 1, 0)
            _, leader = install(0, data)
            if not leader or not leader.leader_addr:
                return False
            assert leader.leader_addr.endswith(cluster.ports[leader.leader_node].address), leader
            row, _ = install(leader.leader_node, data)
            return row and row.state == READY

        eventually(is_sent_on)

        data = signed_pack(agents[0], 20000, 0)
        cid = cid_of_file(data)
        owners = [pinned(cid, node.client.channel) for node in cluster.nodes]

        def row(id):
            try:
                return owners[id].GetPack(pack_cid=cid, operation_id="get")
            except grpc.RpcError:
                return pack_pb2.InstalledPack()

        def install_anywhere():
            for id in range(3):
                if cluster.nodes[id].is_running():
                    install(id, data)
                    if (found := row(id)).state == READY:
                        return found

        with ThreadPoolExecutor() as pool:
            installed = pool.submit(eventually, install_anywhere, 180)
            begun = eventually(lambda: next(
                (found for found in map(row, range(3)) if found.installed_through_ordinal > 1), None))
            leader = asked
            cluster.nodes[leader].kill()
            ready = installed.result()
        expect((ready.state, ready.installed_at_us), (READY, begun.installed_at_us))
        cluster.nodes[leader].start()
        owners[leader].channel = cluster.nodes[leader].client.channel
        for id in range(3):
            eventually(lambda: row(id) == ready)

        # Its removal goes on in the same way.
        def remove(id):
            nonlocal asked
            asked = id
            try:
                return owners[id].RemovePack(pack_cid=cid, operation_id="remove").state == TOMBSTONED
            except grpc.RpcError:
                return False

        with ThreadPoolExecutor() as pool:
            removed = pool.submit(eventually, lambda: any(map(remove, range(3))), 180)
            eventually(lambda: any(row(id).state == DELETING for id in range(3)))
            leader = asked
            cluster.nodes[leader].kill()
            removed.result()
        cluster.nodes[leader].start()
        expect_equal_replicas(cluster.nodes)
