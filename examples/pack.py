"""Shares what the memory of an agent's group knows, as a signed file:

    python3 examples/pack.py teach Ada "lives in" London
    python3 examples/pack.py export home.radizezur
    python3 examples/pack.py sign home.radizezur
    python3 examples/pack.py install home.radizezur
    python3 examples/pack.py mount CID
    python3 examples/pack.py list
    python3 examples/pack.py find London
    python3 examples/pack.py update CID NEW_CID
    python3 examples/pack.py fork CID
    python3 examples/pack.py unmount CID
    python3 examples/pack.py remove CID

`docs/packs.md` explains the steps. It needs `b3sum` and `python3-zstandard` besides what the agent
needs.
"""

import os
import struct
import sys
from base64 import b32decode, b32encode
from uuid import uuid4

import zstandard
from google.protobuf.json_format import MessageToDict
from kelbrant.v1 import pack_pb2

from agent import Agent, blake3, seal
from client import struct as struct_of

HEADER = struct.Struct(">8sHHIQI")  # magic, major, minor, flags, manifest size, frame count
FRAME = struct.Struct(">BQQQ32s")  # kind, ordinal, size, compressed size, digest
FOOTER = struct.Struct(">32s36sI")  # manifest digest, CID, number of content frames
ATTESTATIONS = 5
PIECE = 1 << 16  # of a file, in one message
COMMANDS = {
    "ExportPack": "/memory/pack/export",
    "InspectPack": "/memory/pack/read",
    "InstallPack": "/memory/pack/install",
    "InstallPackFromUrl": "/memory/pack/install",
    "GetPack": "/memory/pack/read",
    "ListPacks": "/memory/pack/read",
    "RemovePack": "/memory/pack/delete",
    "MountPack": "/memory/pack/mount",
    "UnmountPack": "/memory/pack/mount",
    "ListMounts": "/memory/pack/read",
    "PrepareMountUpdate": "/memory/pack/mount",
    "ConfirmMountUpdate": "/memory/pack/mount",
    "ForkPack": "/memory/pack/fork",
    "DiffPacks": "/memory/pack/read",
    "GetMemoryContext": "/memory/read/context",
    "Search": "/memory/search",
    "ExecuteCypher": "/memory",
}


def cid_text(cid):
    return "b" + b32encode(cid).decode().lower().rstrip("=")


def cid_bytes(text):
    return b32decode(text[1:].upper() + "=" * (-len(text[1:]) % 8))


def cid_of_file(data):
    return FOOTER.unpack(data[-FOOTER.size:])[1]


def export(agent, **selection):
    """The file of a pack. The same selection of the same memory always gives the same bytes."""
    chunks = agent.ExportPack(source_group_id=agent.grant["group"], **selection)
    return b"".join(chunk.bytes for chunk in chunks)


def sign(data, key, did, **changes):
    """The same file with a proof that the holder of the key has published it. Its name stays."""
    *start, manifest_size, frames = HEADER.unpack_from(data)
    core = pack_pb2.PackManifest.FromString(data[HEADER.size:HEADER.size + manifest_size]).core
    digest, cid, content_frames = FOOTER.unpack(data[-FOOTER.size:])
    envelope = seal(key, "ucan/inv@1.0.0-rc.1", {
        "iss": did,
        "sub": did,
        "aud": did,
        "cmd": "/radizezur/publish",
        "arg": {"pack_cid": cid, "manifest_digest": digest, "created_at_us": core.created_at_us,
                "semantic_version": core.semantic_version},
        "prf": [],
        "nonce": b"",
        **changes,
    })
    payload = pack_pb2.PackAttestation(author_did=did, envelope=envelope).SerializeToString()
    compressed = zstandard.ZstdCompressor(write_checksum=True).compress(payload)
    ordinal = core.frames[-1].ordinal + 1 if core.frames else 0  # behind all other frames
    frame = FRAME.pack(ATTESTATIONS, ordinal + frames - content_frames, len(payload),
                       len(compressed), blake3(payload))
    return b"".join([HEADER.pack(*start, manifest_size, frames + 1), data[HEADER.size:-FOOTER.size],
                     frame, compressed, data[-FOOTER.size:]])


def upload(data, operation, group, **limits):
    """The requests of InspectPack ("inspect") and InstallPack ("install")."""
    name = os.urandom(8).hex()
    yield {"header": {"operation_id": name, operation: {"recipient_group_id": group, **limits}}}
    for at in range(0, len(data), PIECE):
        yield {"operation_id": name, "offset": at, "bytes": data[at:at + PIECE],
               "eof": at + PIECE >= len(data)}


def teach(agent, subject, relation, object):
    """Adds two entities and a fact between them."""
    agent.ExecuteCypher(
        query="CREATE (:Entity {uuid: $ids[0], group_id: $group_id, name: $subject})"
              "-[:RELATES_TO {uuid: $ids[1], group_id: $group_id, name: $relation, fact: $fact}]->"
              "(:Entity {uuid: $ids[2], group_id: $group_id, name: $object})",
        params=struct_of(ids=[str(uuid4()) for _ in range(3)], group_id=agent.grant["group"],
                         subject=subject, relation=relation, object=object,
                         fact=f"{subject} {relation} {object}"))


def words(text, group):
    """A search by words; for those with a meaning the node needs a model."""
    return {"group_ids": [group], "query": text, "limit": 10, "recipe": {"retrievers": [
        {"kind": "BM25", "index": index}
        for index in ("node_name_and_summary", "edge_name_and_fact")]}}


def update(agent, old, new):
    """Shows what the new version of a mounted pack changes, and mounts it in place of the old."""
    packs = {"group_id": agent.grant["group"], "current_pack_cid": old, "target_pack_cid": new}
    preview = agent.PrepareMountUpdate(**packs, operation_id="look")
    agent.ConfirmMountUpdate(**packs, operation_id="move", preview_digest=preview.preview_digest,
                             confirmation_token=preview.confirmation_token)
    return preview.diff


def main(command, *arguments):
    grant = os.environ.get("KELBRANT_GRANT", "agent/grant.json")
    agent = Agent("agent/identity.key", grant, commands=COMMANDS)
    agent.Put(delegations=agent.proofs)
    group, did = agent.grant["group"], agent.grant["audience"]
    if command == "teach":
        teach(agent, *arguments)
        return
    if command == "update":
        print(update(agent, *map(cid_bytes, arguments)))
        return
    if command == "list":
        for pack in agent.ListPacks().packs:
            print(cid_text(pack.pack_cid), pack.title)
        return
    what, = arguments
    if command == "mount":
        agent.MountPack(group_id=group, pack_cid=cid_bytes(what))
    elif command == "unmount":
        agent.UnmountPack(group_id=group, pack_cid=cid_bytes(what))
    elif command == "fork":
        print(agent.ForkPack(group_id=group, pack_cid=cid_bytes(what), all=True,
                             operation_id=what).records_forked, "records")
    elif command == "find":
        for result in agent.Search(**words(what, group)).results:
            print(result.uuid, result.pack.title if result.HasField("pack") else "our own")
    elif command == "export":
        data = export(agent, content_categories=["PACK_CONTENT_CATEGORY_ENTITY_TOPIC",
                                                 "PACK_CONTENT_CATEGORY_FACT_EDGE"],
                      manifest_metadata={"title": f"What {group} knows", "semantic_version": "1.0.0",
                                         "spdx_license": "CC0-1.0", "author_dids": [did],
                                         "created_at_us": 1})
        with open(what, "wb") as file:
            file.write(data)
        print(cid_text(cid_of_file(data)))
    elif command == "sign":
        with open(what, "rb+") as file:
            data = sign(file.read(), agent.key, did)
            file.seek(0)
            file.write(data)
    elif command == "install":
        with open(what, "rb") as file:
            print(MessageToDict(agent.InstallPack(*upload(file.read(), "install", group)))["state"])
    elif command == "remove":
        agent.arguments = {"pack_cid": cid_bytes(what)}
        print(MessageToDict(agent.RemovePack(pack_cid=cid_bytes(what),
                                             operation_id="remove"))["state"])
    else:
        sys.exit(__doc__)


if __name__ == "__main__":
    main(*sys.argv[1:])
