"""What the checks are made of. Each is a function of a file beside this one:

    @check
    def a_node_keeps_what_it_confirmed():
        with Node() as node:
            node.client.AddEpisode(group_id="g", session_id="s", content=b"hello")
            node.kill()
            node.start()
            expect(len(node.client.GetSessionBuffer(group_id="g", session_id="s").items), 1)

It runs in a process and an empty directory of its own, beside all the others. So it waits for
conditions, never for a fixed time, and asserts no speed. `run.py` finds and runs them.
"""

import contextlib
import os
import socket
import subprocess
import sys
import time

REPOSITORY = os.path.abspath(os.path.join(os.path.dirname(__file__), "..", ".."))
BUILD = os.environ["KELBRANT_BUILD"]
KELBRANT = os.path.join(BUILD, "bin", "kelbrant")

# The client that people copy from the examples is the one that the checks use.
sys.path.insert(0, os.path.join(REPOSITORY, "examples"))
from client import Client, connect, struct  # noqa: E402, F401

CHECKS = {}


def check(function, prefix=()):
    """The words of `prefix` run the command that follows them in an environment of its own."""
    CHECKS[function.__name__] = (function, list(prefix))
    return function


def expect(actual, expected):
    assert actual == expected, f"got {actual!r:.300}, expected {expected!r:.300}"


def run(*command, given=b"", status=0, **options):
    done = subprocess.run(command, input=given, capture_output=True, **options)
    assert done.returncode == status, f"{command}: status {done.returncode}: {done.stderr}"
    return done.stdout


def read(path):
    with open(path, "rb") as file:
        return file.read()


def eventually(condition, seconds=60):
    """Polls until the condition holds, and returns what it gave."""
    deadline = time.monotonic() + seconds
    while not (outcome := condition()):
        assert time.monotonic() < deadline, f"still not after {seconds} s"
        time.sleep(0.01)
    return outcome


def mint(name):
    """Writes NAME-ca.pem, NAME.key and NAME.pem, which holds a certificate and its CA."""
    new = "openssl req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256".split()
    run(*new, "-subj", f"/CN={name}-ca", "-keyout", "ca.key", "-out", f"{name}-ca.pem")
    leaf = run(*new, "-subj", f"/CN={name}", "-keyout", f"{name}.key", "-CA", f"{name}-ca.pem",
               "-CAkey", "ca.key", "-addext", "subjectAltName=IP:127.0.0.1")
    with open(f"{name}.pem", "wb") as chain:
        chain.write(leaf + read(f"{name}-ca.pem"))


class FreePort:
    """A loopback port that nobody else is given while this lives, and that a node can bind."""

    def __init__(self):
        # Two sockets that allow reuse share a port as long as only one of them listens.
        self.socket = socket.socket()
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        self.socket.bind(("127.0.0.1", 0))
        self.address = "127.0.0.1:%d" % self.socket.getsockname()[1]


class Node:
    """A running `kelbrant serve`, which keeps its directory and its port through restarts."""

    def __init__(self, *flags, data_dir="data", address=None, **environment):
        self.port = None if address else FreePort()
        self.address = address or self.port.address
        self.data_dir = data_dir
        self.flags = flags
        self.environment = {**os.environ, **environment}
        self.log = f"{data_dir}.log"
        self.process = None
        self.client = None

    def __enter__(self):
        self.start()
        return self

    def __exit__(self, failure, *_):
        self.kill()
        if failure:
            sys.stderr.write(self.output())

    def launch(self):
        """Starts the program without waiting for it."""
        command = [KELBRANT, "serve", "--minimal", "--data-dir", self.data_dir, "--listen",
                   self.address, *self.flags]
        with open(self.log, "ab") as log:
            self.process = subprocess.Popen(command, env=self.environment, stdout=log, stderr=log)
        return self

    def start(self):
        self.launch()
        eventually(self.is_listening)
        self.client = connect(self.address)

    def is_listening(self):
        assert self.process.poll() is None, f"the node has ended: {self.output()}"
        host, port = self.address.split(":")
        with contextlib.suppress(ConnectionRefusedError):
            socket.create_connection((host, int(port))).close()
            return True

    def output(self):
        """What this and earlier runs have printed."""
        return read(self.log).decode()

    def kill(self):
        """As a crash would."""
        self.process.kill()
        self.process.wait()
        # Or the next client would be given this one's broken connection.
        if self.client:
            self.client.channel.close()


class ModelServer:
    """The stand-in for every model provider, on a port of its own."""

    def __init__(self, *flags):
        self.flags = flags
        self.process = None
        self.url = None

    def __enter__(self):
        command = [sys.executable, "-B", f"{REPOSITORY}/tools/stand-in-models.py", *self.flags]
        self.process = subprocess.Popen(command, stdout=subprocess.PIPE, text=True)
        while self.url is None:
            line = self.process.stdout.readline()
            assert line, "the model server has ended"
            if line.startswith("listening on "):
                self.url = line.split()[-1]
        return self

    def __exit__(self, *_):
        self.process.kill()
        self.process.wait()
        self.process.stdout.close()
