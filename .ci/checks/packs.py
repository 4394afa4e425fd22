"""The server's packs against a second implementation of their format."""

import os
import random
import re
import time

from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PrivateKey
from kelbrant.v1 import pack_pb2

from harness import BUILD, REPOSITORY, check, expect, read, run
from pack import cid_text
from pack_file import Pack, cid_of, core_of, did_of, encode, sign
from pack_file import read as read_pack

EXCHANGE = os.path.join(BUILD, "bin", "pack_exchange")


def read_with_server(data, status=0):
    with open("pack", "wb") as file:
        file.write(data)
    return run(EXCHANGE, "read", "pack", status=status).decode().splitlines()


def parts_of(pack):
    """What the server prints of it."""
    items = [pack.manifest, *pack.records, *pack.citations, *pack.evidence]
    return [cid_text(cid_of(pack.core)), *(encode(item).hex() for item in items)]


@check
def packs_are_the_same_to_both_implementations():
    for _ in range(10):
        seed = random.randrange(1 << 32)
        print("seed", seed)
        run(EXCHANGE, "write", str(seed), "theirs")
        theirs = read_pack(read("theirs"))
        expect(read_with_server(read("theirs")), parts_of(theirs))
        ours = Pack(theirs.core, theirs.records, theirs.citations, theirs.evidence).write()
        expect(read_with_server(ours), parts_of(theirs))
        # Kinds alternate, and ordinals have gaps.
        other = Pack(theirs.core, theirs.records, theirs.citations, theirs.evidence).write(3, step=5)
        expect(read_with_server(other), parts_of(read_pack(other)))
        expect(read_pack(other).records, theirs.records)

    nodes = [pack_pb2.PackNode(local_id=number.to_bytes(16, "big"), name=str(number))
             for number in range(1500)]
    many = Pack(core_of(), random.sample(nodes, len(nodes))).write()
    expect(read_with_server(many), parts_of(read_pack(many)))


@check
def packs_signed_elsewhere_are_believed():
    key = Ed25519PrivateKey.generate()
    data = Pack(core_of()).write()
    signers = lambda signed: read_with_server(signed)[2:]  # after the CID and the manifest
    expect(signers(sign(data, key)), [f"signed {did_of(key)}"])
    other = Ed25519PrivateKey.generate()
    twice = sign(sign(data, key, exp=int(time.time()) + 600), other, exp=1)
    expect(signers(twice), [f"signed {did_of(key)}", f"expired {did_of(other)}"])
    expect(signers(sign(data, key, cmd="/radizezur")),
           ["refused the command is not /radizezur/publish"])
    expect(signers(sign(data, key, iss=did_of(other))), ["refused the issuer has not signed this"])


@check
def the_pack_in_the_description_is_one():
    page = read(f"{REPOSITORY}/docs/pack-format.md").decode()
    printed = re.search("```hex\n(.*?)```", page, re.DOTALL)[1]
    data = bytes.fromhex(re.sub("#.*", "", printed))
    pack = read_pack(data)
    expect([node.name for node in pack.records], ["Ada"])
    expect(read_with_server(data), parts_of(pack))
    assert cid_text(cid_of(pack.core)) in page
