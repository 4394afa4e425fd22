"""What the checks are made of. Each is a function of a file beside this one:

    @check
    def a_node_keeps_what_it_confirmed():
        with Node() as node:
            node.client.AddEpisode(group_id="g", session_id="s", content=b"hello")
            node.kill()
            node.start()
            expect(len(node.client.GetSessionBuffer(group_id="g", session_id="s").items), 1)

It runs in a process and an empty directory of its own, beside all the others. So it waits for
conditions, never for a fixed time, and asserts no speed. One that this machine cannot run raises
unittest.SkipTest with the reason. `run.py` finds and runs them.
"""

import contextlib
import itertools
import json
import os
import random
import socket
import subprocess
import sys
import time
import urllib.request

import grpc

REPOSITORY = os.path.abspath(os.path.join(os.path.dirname(__file__), "..", ".."))
BUILD = os.environ["KELBRANT_BUILD"]
KELBRANT = os.path.join(BUILD, "bin", "kelbrant")

# The client that people copy from the examples is the one that the checks use.
sys.path.insert(0, os.path.join(REPOSITORY, "examples"))
from client import Client, connect, struct  # noqa: E402, F401
from kelbrant.v1 import query_pb2  # noqa: E402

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


def mint(name, host="IP:127.0.0.1", issuer=None):
    """Writes NAME.key and NAME.pem, which holds a host's certificate and its CA: that of an earlier name,
    the issuer, or else a new one, which goes to NAME-ca.pem."""
    new = "openssl req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256".split()
    ca = f"{issuer or name}-ca"
    if not issuer:
        run(*new, "-subj", f"/CN={ca}", "-keyout", f"{ca}.key", "-out", f"{ca}.pem")
    leaf = run(*new, "-subj", f"/CN={name}", "-keyout", f"{name}.key", "-CA", f"{ca}.pem",
               "-CAkey", f"{ca}.key", "-addext", f"subjectAltName={host}")
    with open(f"{name}.pem", "wb") as chain:
        chain.write(leaf + read(f"{ca}.pem"))


def accepts(method, **fields):
    """Whether the call succeeds. Some fail on a new node, which has no leader and no keys yet."""
    try:
        method(**fields)
        return True
    except grpc.RpcError:
        return False


def values(reply):
    """The rows of an answer to a Cypher script, as lists of plain values."""
    return [[getattr(value, value.WhichOneof("kind")) for value in row.values]
            for row in reply.rows]


def configure_provider(node, *arguments, key="", status=0):
    """Runs the example that tells a cluster its language models, and returns what it prints."""
    return run(sys.executable, "-B", f"{REPOSITORY}/examples/configure_provider.py", *arguments,
               status=status,
               env={**os.environ, "KELBRANT_ADDRESS": node.address, "PROVIDER_KEY": key}).decode()


def configure(node, models, chat="stand-in-chat"):
    """Has the cluster use a ModelServer for everything, and returns what the example prints."""
    printed = configure_provider(node, models.url, chat, "stand-in-embed")
    models.forget()  # the question that the example asks
    return printed


@contextlib.contextmanager
def node_with_models(*flags, **environment):
    """A node, the ModelServer with these flags that it uses, and the way to call it."""
    with ModelServer(*flags) as models, Node(**environment) as node:
        configure(node, models)
        yield node, models, node.call


class FreePort:
    """A loopback port that nobody else is given while this lives, and that a node can bind. As all of
    127.0.0.0/8 is this machine, nodes can have hosts of their own."""

    within = ()  # words that run the program after them where the port is

    def __init__(self, host="127.0.0.1"):
        # Two sockets that allow reuse share a port as long as only one of them listens.
        self.socket = socket.socket()
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        self.socket.bind((host, 0))
        self.address = "%s:%d" % self.socket.getsockname()


class Node:
    """A running `kelbrant serve`, which keeps its directory and its port through restarts. With
    `console`, a FreePort, it serves the console there."""

    def __init__(self, *flags, data_dir="data", port=None, console=None, **environment):
        self.port = port or FreePort()
        self.address = self.port.address
        self.console = console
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
        # Closes the old channel, or gRPC would give the next client its broken connection.
        if self.client:
            self.client.channel.close()
        console = ["--ui-listen", self.console.address] if self.console else ["--no-ui"]
        command = [*self.port.within, KELBRANT, "serve", *console, "--data-dir", self.data_dir,
                   "--listen", self.address, *self.flags]
        with open(self.log, "ab") as log:
            self.process = subprocess.Popen(command, env=self.environment, stdout=log, stderr=log)
        return self

    def start(self):
        self.launch().wait()

    def wait(self):
        """Until the launched program can be called."""
        eventually(self.is_listening)
        if "auto" in self.flags:
            self.client = connect(f"https://{self.address}", f"{self.data_dir}/tls/ca.crt")
        elif "manual" not in self.flags:
            self.client = connect(self.address)

    def call(self, method, repeatable=False, **fields):
        """As that of a Cluster, for helpers that take either."""
        return getattr(self.client, method)(**fields)

    def is_listening(self):
        assert self.is_running(), f"the node has ended: {self.output()}"
        host, port = self.address.split(":")
        with contextlib.suppress(ConnectionError):
            socket.create_connection((host, int(port))).close()
            return True

    def is_running(self):
        return self.process.poll() is None

    def output(self):
        """What this and earlier runs have printed."""
        return read(self.log).decode()

    def kill(self):
        """As a crash would."""
        self.process.kill()
        self.process.wait()


class Cluster:
    """Nodes that know each other from the start, with the ids 0, 1 and so on:

        with Cluster(3) as cluster:
            cluster.call("AddEpisode", group_id="g", session_id="s", content=b"hello")
            cluster.nodes[1].kill()
            cluster.nodes[1].start()
    """

    def __init__(self, size, *flags, ports=None, **environment):
        # Nodes that join later get the same flags, and so the same number of shards.
        shards = [] if "--owner-shards" in flags else ["--owner-shards", str(size)]
        self.options = [*shards, *flags], environment
        self.ports = ports or [FreePort() for _ in range(size)]
        self.nodes = [self.node(id) for id in range(size)]

    def node(self, id):
        """A node that knows all there are now."""
        flags, environment = self.options
        peers = ",".join(f"{id}=http://{port.address}" for id, port in enumerate(self.ports))
        return Node("--node-id", str(id), "--peers", peers, *flags, data_dir=f"node-{id}",
                    port=self.ports[id], **environment)

    def __enter__(self):
        # Starts all before waiting for any, since the first election needs all nodes.
        for node in self.nodes:
            node.launch()
        for node in self.nodes:
            node.wait()
        return self

    def __exit__(self, *failure):
        for node in self.nodes:
            node.__exit__(*failure)

    def join(self):
        """Has the cluster take in one more node."""
        self.ports.append(FreePort())
        id = len(self.nodes)
        self.nodes.append(self.node(id))
        self.nodes[id].start()
        self.call("JoinCluster", repeatable=True, node_id=id,
                  addr=f"http://{self.ports[id].address}")

    def running(self):
        return [node for node in self.nodes if node.is_running()]

    def call(self, method, repeatable=False, seconds=60, **fields):
        """Calls the node that serves the request, which the others name. It may take an election
        until there is one. A call that cannot be served is made again only if that does no harm:
        if it was refused before anything was done, or is `repeatable`, as each script is under an
        id."""
        if method == "ExecuteCypher":
            fields.setdefault("request_id", os.urandom(16))
            repeatable = True
        deadline = time.monotonic() + seconds
        node = self.running()[0]
        while True:
            try:
                return getattr(node.client, method)(**fields)
            except grpc.RpcError as error:
                leader = leader_named_by(error)
                passes = leader or (repeatable and error.code() == grpc.StatusCode.UNAVAILABLE)
                if not passes or time.monotonic() > deadline:
                    raise
            if leader and leader.leader_addr and self.nodes[leader.leader_node] is not node:
                node = self.nodes[leader.leader_node]
            if not node.is_running() or not leader or not leader.leader_addr:
                time.sleep(0.05)
                node = random.choice(self.running())


def groups_on(shard, shards):
    """Groups in the run of slots that a new cluster gives to the shard."""
    for name in map("group-{}".format, itertools.count()):
        hashed = 0xcbf29ce484222325
        for byte in name.encode():
            hashed = (hashed ^ byte) * 0x100000001b3 % 2**64
        if hashed % 4096 * shards // 4096 == shard - 1:
            yield name


def group_on(shard, shards):
    return next(groups_on(shard, shards))


def leader_named_by(error):
    """What a node that does not lead a shard says of the one that does; without an address if it
    knows of none. Nothing for any other error."""
    if error.code() != grpc.StatusCode.UNAVAILABLE:
        return None
    details = dict(error.trailing_metadata() or ()).get("grpc-status-details-bin", b"")
    refusal = query_pb2.RoutingError.FromString(details)
    return refusal.not_leader if refusal.HasField("not_leader") else None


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

    def script(self, *rules):
        """How it answers from now on; tools/stand-in-models.py explains the rules."""
        self.post("script", rules)

    def requests(self, route=None):
        """What it was asked, in full, since the start or the last `forget`."""
        with urllib.request.urlopen(f"{self.url}/stand-in/requests") as listed:
            return [asked for asked in json.load(listed) if route in (None, asked["route"])]

    def forget(self):
        self.post("forget")

    def post(self, path, content=None):
        urllib.request.urlopen(f"{self.url}/stand-in/{path}", json.dumps(content).encode()).close()
