"""Pack files, as `docs/pack-format.md` describes them: a reader, a writer and a signer.

    pack = Pack(core, [node, edge], [citation], [evidence])
    data = sign(pack.write(), key)
    read(data).records

It knows the format from that page alone, so it finds the places where the page and the server
differ. Whoever takes packs from strangers needs the limits too, which this leaves out.
"""

import struct
import subprocess
from dataclasses import dataclass, field

import zstandard
from cryptography.hazmat.primitives.serialization import Encoding, PublicFormat
from kelbrant.v1 import pack_pb2

from pack import ATTESTATIONS, FOOTER, FRAME, HEADER
from pack import sign as sign_as

MAGIC = b"KELBAPK\0"
RECORDS, CITATIONS, EVIDENCE = 2, 3, 4
BATCHES = {RECORDS: pack_pb2.PackRecordBatch, CITATIONS: pack_pb2.PackCitationBatch,
           EVIDENCE: pack_pb2.PackEvidenceBatch}
BARE = {(RECORDS, 1): pack_pb2.PackNode, (RECORDS, 2): pack_pb2.PackEdge,
        (CITATIONS, 0): pack_pb2.PackCitation, (EVIDENCE, 0): pack_pb2.PackEvidence}


def blake3(data):
    done = subprocess.run(["b3sum", "--raw"], input=data, capture_output=True, check=True)
    return done.stdout


def encode(message):
    return message.SerializeToString(deterministic=True)


def decode(kind, data):
    message = kind.FromString(data)
    assert encode(message) == data, f"a {kind.__name__} is not in canonical form"
    return message


def manifest_digest(manifest):
    return blake3(encode(pack_pb2.PackManifest(
        core=manifest.core,
        transport_hints=manifest.transport_hints if manifest.HasField("transport_hints") else None)))


def cid_of(core):
    frames = b"".join(struct.pack(">BQ", frame.kind, frame.ordinal) + frame.digest
                      for frame in core.frames)
    return bytes.fromhex("01551e20") + blake3(b"radizezur-root-v1\0" + encode(core) + frames)


@dataclass
class Pack:
    core: pack_pb2.PackManifestCore
    records: list = field(default_factory=list)
    citations: list = field(default_factory=list)
    evidence: list = field(default_factory=list)
    attestations: list = field(default_factory=list)
    manifest: pack_pb2.PackManifest = None  # of a file that was read

    def write(self, items_in_frame=1024, step=1):
        """The core needs only what its author knows. Frames may be cut and numbered in many ways;
        by default they are like the server's as long as one of each kind will do."""
        core = pack_pb2.PackManifestCore()
        core.CopyFrom(self.core)
        del core.frames[:]
        runs = []
        for kind, items in ((RECORDS, self.records), (CITATIONS, self.citations),
                            (EVIDENCE, self.evidence)):
            items = sorted(items, key=lambda item: item.local_id)
            runs += [(start, kind, items[start:start + items_in_frame])
                     for start in range(0, len(items), items_in_frame)]
        frames = []
        for _, kind, items in sorted(runs, key=lambda run: run[:2]):
            payload = encode(items[0] if len(items) == 1 else batch(kind, items))
            core.frames.add(
                kind=kind, record_kind=record_kind(items), ordinal=len(frames) * step,
                digest=blake3(payload), uncompressed_bytes=len(payload), record_count=len(items))
            frames.append(frame(kind, len(frames) * step, payload))
        core.record_count = len(self.records)
        core.citation_count = len(self.citations)
        core.evidence_count = len(self.evidence)
        core.total_uncompressed_bytes = sum(
            declared.uncompressed_bytes for declared in core.frames)
        manifest = pack_pb2.PackManifest(core=core)
        manifest.manifest_digest = manifest_digest(manifest)
        head = encode(manifest)
        return b"".join([
            HEADER.pack(MAGIC, 1, 0, 0, len(head), len(frames)), head, *frames,
            FOOTER.pack(manifest.manifest_digest, cid_of(core), len(frames))])


def record_kind(items):
    if len(items) > 1:
        return 0
    return {"PackNode": 1, "PackEdge": 2}.get(items[0].DESCRIPTOR.name, 0)


def batch(kind, items):
    if kind == RECORDS:
        entry = pack_pb2.PackRecordBatchEntry
        items = [entry(node=item) if item.DESCRIPTOR.name == "PackNode" else entry(edge=item)
                 for item in items]
    return BATCHES[kind](entries=items, batch_format=1)


def frame(kind, ordinal, payload):
    compressed = zstandard.ZstdCompressor(write_checksum=True).compress(payload)
    return FRAME.pack(kind, ordinal, len(payload), len(compressed), blake3(payload)) + compressed


def read(data):
    """Checks all hashes, and that every message has its one encoding."""
    magic, major, minor, flags, length, frame_count = HEADER.unpack_from(data)
    assert (magic, major, minor, flags) == (MAGIC, 1, 0, 0), "this is no pack"
    at = HEADER.size + length
    manifest = decode(pack_pb2.PackManifest, data[HEADER.size:at])
    core = manifest.core
    pack = Pack(core, manifest=manifest)
    for index in range(frame_count):
        kind, ordinal, size, compressed, digest = FRAME.unpack_from(data, at)
        at += FRAME.size + compressed
        payload = zstandard.ZstdDecompressor().decompressobj().decompress(data[at - compressed:at])
        assert len(payload) == size and blake3(payload) == digest, "a payload is damaged"
        if index >= len(core.frames):
            assert kind == ATTESTATIONS, "content stands behind attestations"
            pack.attestations.append(decode(pack_pb2.PackAttestation, payload))
            continue
        declared = core.frames[index]
        assert (kind, ordinal, size, digest) == (
            declared.kind, declared.ordinal, declared.uncompressed_bytes, declared.digest)
        if declared.record_count == 1:
            items = [decode(BARE[kind, declared.record_kind], payload)]
        else:
            items = decode(BATCHES[kind], payload).entries
            assert len(items) == declared.record_count, "a frame has other items than declared"
            if kind == RECORDS:
                items = [getattr(entry, entry.WhichOneof("record")) for entry in items]
        {RECORDS: pack.records, CITATIONS: pack.citations, EVIDENCE: pack.evidence}[kind].extend(items)
    expected = FOOTER.pack(manifest_digest(manifest), cid_of(core), len(core.frames))
    assert data[at:] == expected and manifest.manifest_digest == expected[:32], "the footer is wrong"
    return pack


def core_of(key=None, **fields):
    """What an author says of a pack, under whose name it is if a key is given."""
    known = {"format_major": 1, "semantic_version": "1.0.0", "spdx_license": "MIT",
             "created_at_us": 7, "content_policy_profile": "refined-v1",
             "author_dids": [did_of(key)] if key else []}
    return pack_pb2.PackManifestCore(**{**known, **fields})


def did_of(key):
    number = int.from_bytes(
        b"\xed\x01" + key.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw), "big")
    text = ""
    while number:
        number, digit = divmod(number, 58)
        text = "123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz"[digit] + text
    return "did:key:z" + text


def sign(data, key, **changes):
    """The same file with the author's attestation behind its other frames."""
    return sign_as(data, key, did_of(key), **changes)
