"""What clients can do with packs, from the export of a group to the removal elsewhere."""

import functools
import os
import socket
import ssl
from contextlib import closing, suppress
from http.server import BaseHTTPRequestHandler, HTTPServer
from threading import Thread
from uuid import UUID

import grpc
from kelbrant.v1 import pack_pb2

from authorization import follow, granted, keygen, refusal
from enrichment import STORY, TURNS, is_enriched, tell
from harness import (FreePort, ModelServer, Node, check, configure, eventually, expect, mint,
                     node_with_models, run)
from pack import cid_of_file, cid_text, export, sign, upload
from pack_file import blake3, encode, read as read_pack
from pack_install import GatedNode, agent_of, signed_pack

FACTS = {"content_categories": ["PACK_CONTENT_CATEGORY_FACT_EDGE"]}
DENIED = "PERMISSION_DENIED: pack fetch denied"

# Runs the words after it where 11.0.0.1 is a machine on the Internet, and files of the system can be
# replaced.
INTERNET = ["unshare", "--map-root-user", "--net", "--mount", "sh", "-ec", """
    PATH=$PATH:/usr/sbin
    ip link set lo up
    ip address add 11.0.0.1 dev lo
    mount --bind /etc/hosts /etc/hosts
    exec "$@"
    """, "sh"]


def manifest(*authors):
    return {"title": "Ada", "semantic_version": "1.0.0", "spdx_license": "MIT", "created_at_us": 7,
            "author_dids": authors}


@check
def the_road_of_a_pack_works_as_printed():
    expect(follow("packs.md", FreePort())[-2:], ["6 records", "PACK_STATE_TOMBSTONED"])


@check
def what_was_learned_in_one_place_is_installed_in_another():
    with ModelServer("--story", STORY) as models, Node() as node:
        header = {"group_id": "ada", "media_class": "DOC_MEDIA_CLASS_BINARY"}
        document = os.urandom(8192)
        eventually(lambda: refusal(lambda: node.client.AddDocument(
            {"header": header}, {"data": document})) == "none")
        id = node.client.AddDocument({"header": header}, {"data": document}).content_id
        episode = node.client.AddEpisode(group_id="ada", session_id="chat", content_ref=id,
                                         content=list(TURNS)[0].encode()).episode_uuid
        configure(node, models)
        eventually(lambda: is_enriched(node.call, episode))
        episode = UUID(episode).bytes

    with Node("--custodian-pubkey", keygen("keys")) as node:
        agent = agent_of(node, granted("agent", "--command", "/memory", "--group", "ada"))
        agent.ExecuteCypher(
            query="MATCH (e:Episodic {group_id: 'ada'}) SET e.`citation.title` = 'At the cafe\u0301', "
                  "e.`citation.spdx_license` = 'MIT', e.`evidence.content` = 'I work at Acme.'")
        wanted = {**FACTS, "manifest_metadata": manifest(agent.grant["audience"]),
                  "evidence_ids": [episode]}
        unsigned = export(agent, **wanted)
        pack = read_pack(unsigned)
        facts = {record.fact: list(record.citation_ids) for record in pack.records
                 if isinstance(record, pack_pb2.PackEdge)}
        expect(facts, {"Ada lives in Berlin.": [episode], "Ada works at Acme.": [episode]})
        expect([(citation.local_id, citation.title) for citation in pack.citations],
               [(episode, "At the caf\u00e9")])
        expect([evidence.content for evidence in pack.evidence], [b"I work at Acme."])
        cid = cid_of_file(unsigned)
        expect(export(agent, **wanted, pack_cid=cid, offset=100), unsigned[100:])

        inspect = lambda data: agent.InspectPack(*upload(data, "inspect", "ada"))
        expect(refusal(lambda: inspect(unsigned)), "FAILED_PRECONDITION: publication attestation missing")
        signed = sign(unsigned, agent.key, agent.grant["audience"])
        found = inspect(signed)
        expect((found.verification, found.pack_cid),
               (pack_pb2.PACK_VERIFICATION_STATUS_VERIFIED, cid))
        installed = agent.InstallPack(*upload(signed, "install", "ada"))
        expect((installed.state, installed.title), (pack_pb2.PACK_STATE_READY, "Ada"))

        node.kill()
        node.start()
        keeper = agent_of(node, granted("keeper", "--command", "/memory/pack", "--group", "ada",
                                        "--pack-cid", cid_text(cid)))
        keeper.arguments = {"pack_cid": cid}
        eventually(lambda: refusal(keeper.GetPack, pack_cid=cid) == "none")
        expect(keeper.GetPack(pack_cid=cid), installed)
        expect(keeper.RemovePack(pack_cid=cid, operation_id="op").state,
               pack_pb2.PACK_STATE_TOMBSTONED)
        agent.channel = node.client.channel
        expect(refusal(lambda: agent.InstallPack(*upload(signed, "install", "ada"))),
               "FAILED_PRECONDITION: pack is not ready")


@check
def what_was_said_stays_when_knowledge_leaves():
    with node_with_models("--story", STORY) as (_, _, call):
        episodes = tell(call)
        eventually(lambda: all(is_enriched(call, episode) for episode in episodes))
    said = [form for turn in map(str.encode, TURNS) for form in (turn, blake3(turn))]
    episodes = [UUID(episode).bytes for episode in episodes]

    with Node("--custodian-pubkey", keygen("keys")) as node:
        agent, friend = [agent_of(node, granted(group, "--command", "/memory", "--group", group))
                         for group in ("ada", "friends")]
        did = agent.grant["audience"]
        categories = pack_pb2.PackContentCategory.keys()[1:]
        narrowed = [{}, {"closure_depth": 8}, {"include_uuids": episodes}, {"evidence_ids": episodes},
                    *({"topic_query": turn} for turn in TURNS)]
        files = []
        for chosen in [*([each] for each in categories), categories[:6], categories]:
            for others in narrowed:
                with suppress(grpc.RpcError):
                    files.append(export(agent, content_categories=chosen, **others,
                                        manifest_metadata=manifest(did)))
                    pack = read_pack(files[-1])
                    told = b"".join(map(encode, (*pack.records, *pack.citations, *pack.evidence)))
                    expect([words for words in said if words in told], [])
        whole = max(files, key=len)
        assert len(read_pack(whole).records) > 6, read_pack(whole)

        installed = agent.InstallPack(*upload(sign(whole, agent.key, did), "install", "ada"))
        friend.MountPack(group_id="friends", pack_cid=installed.pack_cid)
        context = friend.GetMemoryContext(group_id="friends", focus_query="Ada lives in Lisbon.")
        assert "Ada lives in Lisbon." in context.context_block, context
        expect([turn for turn in TURNS if turn in str(context)], [])


@check
def a_node_downloads_nothing_from_its_own_network():
    with closing(socket.create_server(("127.0.0.1", 0))) as inside, \
            Node("--custodian-pubkey", keygen("keys")) as node:
        inside.setblocking(False)
        agent = agent_of(node, granted("agent", "--command", "/memory", "--group", "home"))
        port = inside.getsockname()[1]
        for url in (f"http://localhost:{port}/p", f"https://ada@localhost:{port}/p",
                    f"https://localhost:{port}/p", f"https://2130706433:{port}/p",
                    f"https://127.0.0.1:{port}/p", f"https://[::ffff:127.0.0.1]:{port}/p"):
            expect((url, refusal(agent.InstallPackFromUrl, url=url, operation_id="op",
                                 recipient_group_id="home")), (url, DENIED))
        try:
            inside.accept()
            raise AssertionError("the node has come by")
        except BlockingIOError:
            pass


@functools.partial(check, prefix=INTERNET)
def a_node_installs_what_it_downloads():
    mint("packs", "DNS:packs.example")
    with open("hosts", "w") as hosts:
        hosts.write("11.0.0.1 packs.example\n10.0.0.1 inside.example\n")
    run("mount", "--bind", "hosts", "/etc/hosts")
    run("mount", "--bind", "packs-ca.pem", "/etc/ssl/certs/ca-certificates.crt")
    answers = {"/moved": "pack", "/inside": "https://inside.example/pack"}

    class Publisher(BaseHTTPRequestHandler):
        def do_GET(self):
            answer = answers[self.path]
            is_file = isinstance(answer, bytes)
            self.send_response(200 if is_file else 302)
            if not is_file:
                self.send_header("Location", answer)
            self.end_headers()
            if is_file:
                self.wfile.write(answer)

    with HTTPServer(("11.0.0.1", 443), Publisher) as server, GatedNode() as node:
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain("packs.pem", "packs.key")
        server.socket = tls.wrap_socket(server.socket, server_side=True)
        Thread(target=server.serve_forever, daemon=True).start()
        answers["/pack"] = signed_pack(node.agent, 600, 10)
        fields = {"operation_id": "op", "recipient_group_id": "home"}
        install = functools.partial(node.agent.InstallPackFromUrl, **fields)
        expect(refusal(install, url="https://packs.example/inside"), DENIED)
        expect(refusal(install, url="https://packs.example/pack", max_bytes=100),
               "RESOURCE_EXHAUSTED: pack resource limit exceeded")
        url = "https://packs.example/moved"
        installed = install(url=url)
        expect((installed.state, installed.source_url), (pack_pb2.PACK_STATE_READY, url))


@check
def packs_need_a_custodian():
    with Node() as node:
        expect(refusal(lambda: list(node.client.ExportPack(
            source_group_id="home", manifest_metadata=manifest(), **FACTS))),
            "PERMISSION_DENIED: ExportPack requires a visibility filter")
        expect(refusal(lambda: node.client.InstallPack(*upload(b"pack", "install", "home"))),
               "PERMISSION_DENIED: recipient pack policy is unavailable")
