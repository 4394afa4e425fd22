"""The certificates by which clients and other nodes know a node."""

import os
import re

import grpc

from harness import KELBRANT, Client, Node, check, eventually, expect, read, run


@check
def a_node_keeps_the_certificate_that_it_has_made():
    def ca():
        fingerprint = run("openssl", "x509", "-noout", "-fingerprint", "-sha256", "-in",
                          "data/tls/ca.crt").decode().strip().partition("=")[2].lower()
        assert eventually(lambda: printed() and printed()[-1] == fingerprint)
        return fingerprint

    def printed():
        return re.findall(r"fingerprint sha256 (\S+)", node.output())

    def call():
        trust = grpc.ssl_channel_credentials(read("data/tls/ca.crt"))
        Client(grpc.secure_channel(node.address, trust)).ListGoals(group_id="g")

    with Node("--tls", "auto") as node:
        call()
        run(KELBRANT, "admin", "wipe", "--group", "g", "--confirm", "--addr",
            f"https://{node.address}", env={"SSL_CERT_FILE": "data/tls/ca.crt"})
        first = ca()
        node.kill()
        node.start()
        call()
        expect(ca(), first)

        node.kill()
        os.remove("data/tls/node.key")
        node.start()
        call()
        assert ca() != first
        for key in "ca.key", "node.key":
            expect(os.stat(f"data/tls/{key}").st_mode & 0o777, 0o600)
