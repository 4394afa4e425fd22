"""An agent that was granted a group. It signs each of its calls:

    agent = Agent("agent/identity.key", "agent/grant.json")
    agent.AddEpisode(group_id="home", session_id="monday", content=b"Ada moves to London.")

`docs/authorization.md` describes the bytes, for agents in other languages.
"""

import copy
import json
import os
import subprocess
import time
from base64 import b64decode
from tempfile import NamedTemporaryFile

import cbor2
import grpc
from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PrivateKey

from client import Client, connect

# What each method asks for. Any other is called with the grant's own command; if that is not the
# right one, the refusal names it.
COMMANDS = {
    "AddEpisode": "/memory/write/episode",
    "AddDocument": "/memory/write/document",
    "BeginPossessionProof": "/memory/possess",
    "CompletePossessionProof": "/memory/possess",
    "CreateSession": "/memory/write",
    "CloseSession": "/memory/write",
    "GetSessionBuffer": "/memory/read/context",
    "GetMemoryContext": "/memory/read/context",
    "Search": "/memory/search",
    "ExecuteCypher": "/memory",
}
PIECE = 1 << 20  # of a document, in one message
HEADER = bytes.fromhex("3401ed01ed011371")  # an Ed25519 signature of DAG-CBOR


def seal(key, tag, fields):
    """The bytes of a token. The signature covers the fields alone."""
    signature = key.sign(cbor2.dumps(fields, canonical=True))
    return cbor2.dumps([signature, {"h": HEADER, tag: fields}], canonical=True)


class Agent(Client):
    def __init__(self, key_file, grant_file, channel=None, commands=COMMANDS):
        super().__init__(channel or connect().channel)
        with open(key_file) as seed, open(grant_file) as grant:
            self.key = Ed25519PrivateKey.from_private_bytes(bytes.fromhex(seed.read()))
            self.grant = json.load(grant)
        self.commands = commands
        self.arguments = {}  # that the conditions of a grant judge, such as the CID of a pack
        self.proofs = [{name: b64decode(value) for name, value in proof.items()}
                       for proof in self.grant["delegations"]]

    def invocation(self, command):
        """Proves for a minute that the holder of the key asks for this."""
        return seal(self.key, "ucan/inv@1.0.0-rc.1", {
            "iss": self.grant["audience"],
            "sub": self.grant["subject"],
            "cmd": command,
            # By the group, ListPacks and GetPack know whose packs are meant.
            "arg": {"group_id": self.grant.get("group"), **self.arguments},
            "prf": [cbor2.CBORTag(42, b"\0" + proof["cid"]) for proof in self.proofs],
            "exp": int(time.time()) + 60,
            "nonce": os.urandom(12),
        })

    def headers(self, method):
        command = self.commands.get(method, self.grant["command"])
        return [("ucan-invocation-bin", self.invocation(command))]

    def _method(self, service, method):
        ask = super()._method(service, method)

        def call(*requests, **fields):
            try:
                return ask(*requests, **fields)
            except grpc.RpcError as refusal:
                if not refusal.details().startswith("MissingDelegations: "):
                    raise
            self.Put(delegations=self.proofs)  # the node keeps them, so this happens once
            return ask(*requests, **fields)

        return call

    def upload(self, document):
        """Stores a document's bytes and returns its id."""
        header = {"group_id": self.grant["group"], "media_class": "DOC_MEDIA_CLASS_BINARY"}
        pieces = (document[at:at + PIECE] for at in range(0, len(document), PIECE))
        return self.AddDocument({"header": header}, *({"data": piece} for piece in pieces)).content_id

    def prove_possession(self, document):
        """Returns an agent that may read what was learned from the document, whoever uploaded it."""
        id = blake3(document, "--derive-key", "kelbrant:content:v2:binary")
        nonce = self.BeginPossessionProof(content_id=id).nonce
        proof = blake3(nonce + self.grant["audience"].encode() + id, "--keyed",
                       key=blake3(document, "--derive-key", "kelbrant:pop:v1"))
        earned = self.CompletePossessionProof(content_id=id, nonce=nonce, proof=proof).delegations[0]
        reader = copy.copy(self)
        reader.grant = {"audience": self.grant["audience"],
                        "subject": f"did:kelbrant:content:{int.from_bytes(id[:8], 'big')}",
                        "command": "/memory"}
        reader.proofs = [{"cid": earned.cid, "envelope": earned.envelope}]
        return reader


def blake3(data, *flags, key=b""):
    with NamedTemporaryFile() as file:
        file.write(data)
        file.flush()
        return subprocess.run(["b3sum", "--raw", *flags, file.name], input=key, check=True,
                              stdout=subprocess.PIPE).stdout


if __name__ == "__main__":
    agent = Agent("agent/identity.key", "agent/grant.json")
    group = agent.grant["group"]
    agent.AddEpisode(group_id=group, session_id="monday", content=b"Ada moves to London.")
    turns = agent.GetSessionBuffer(group_id=group, session_id="monday").items
    print("Said last:", turns[0].message.content.decode())
