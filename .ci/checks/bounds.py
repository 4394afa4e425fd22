"""Nobody makes a node hold, or others wait for, more than their share. Each offence is what one caller,
"alpha", can do to a node. Beside it another tenant, "beta", uses the node in every way:

    @offence
    def a_tree_with_a_whole_forest_of_children(alpha):
        request = {...}                  # what the offence needs
        yield
        refusal(alpha.UpsertTree, **request)
        yield                            # what alpha holds now, it holds while beta goes on

Beta must be served, and soon. The machine may be busy, so the same calls go to a second node that nobody
offends, and show what is the machine's doing. The node may not take more memory than it was told it has,
must rest once alpha has left, and start again.
"""

import contextlib
import copy
import glob
import hashlib
import itertools
import json
import os
import random
import re
import socket
import ssl
import threading
import time
import uuid
from base64 import b64encode

import grpc
from kelbrant.timeline.history_pb2 import History
from kelbrant.v1 import memory_pb2, pack_pb2, query_pb2, search_pb2
from kelbrant.v1.records_pb2 import ENRICH_STATE_ENRICHED

from agent import Agent, blake3, seal
from apart import COMMANDS, agent_of, tenants
from authorization import granted, keygen, refusal
from harness import (KELBRANT, REPOSITORY, Cluster, Node, accepts, check, configure_provider,
                     connect, eventually, expect, node_with_models, read, run, struct, values)
from local_models import MODELS, place_model
from pack import COMMANDS as PACK_COMMANDS
from pack import upload
from pack_file import Pack, core_of, sign
from pack_install import signed_pack

MIB = 1 << 20
MEMORY = 2048 * MIB  # of the node
CORES = 2
WAIT = 1  # second, which beta may wait beyond what the machine makes everybody wait
TRIES = 4
STORY = f"{REPOSITORY}/examples/ada.json"
ROUNDS = 20  # of beta's calls, beside what alpha does
PATIENCE = 20  # seconds for these rounds

COMMANDS = {**COMMANDS, **PACK_COMMANDS, "AddChild": "/memory/goal/write",
            "FindProcedures": "/memory/procedure", "ListConflicts": "/memory/search"}


def id_of(number):
    return str(uuid.UUID(int=number))


def derived_id(group, number):
    return str(uuid.uuid5(uuid.NAMESPACE_OID, f"{group} {number}"))


def own_channel(node):
    """A connection that no other client of this process uses."""
    return grpc.insecure_channel(node.address, [
        ("grpc.enable_http_proxy", 0), ("grpc.max_receive_message_length", -1),
        ("grpc.use_local_subchannel_pool", 1)])


class Calls:
    """A channel whose calls return at once, as futures. Of those that are `unread`, the client asks for
    the answers and does not take them."""

    def __init__(self, channel, unread=False):
        self.channel = channel
        self.unread = unread

    def unary_unary(self, *method):
        if self.unread:
            return self.channel.unary_stream(*method)
        return self.channel.unary_unary(*method).future

    def stream_unary(self, *method):
        return self.channel.stream_unary(*method).future

    def unary_stream(self, *method):
        return self.channel.unary_stream(*method)


def begun(agent, **how):
    agent = copy.copy(agent)
    agent.channel = Calls(agent.channel, **how)
    return agent


def again_and_again(callers, call, *requests, **fields):
    """So many callers at a time, for as long as the node serves them."""
    def work():
        with contextlib.suppress(ValueError):  # alpha has left
            while refusal(call, *requests, **fields).split(":")[0] != "UNAVAILABLE":
                pass
    for _ in range(callers):
        threading.Thread(target=work, daemon=True).start()


def flood(channel, method, request, *invocations):
    """A thousand calls at once, which are made faster if the request is."""
    call = channel.unary_unary(f"/kelbrant.v1.{method}")
    return [call.future(request, metadata=[("ucan-invocation-bin", invocation)])
            for invocation in itertools.islice(itertools.cycle(invocations), 1000)]


def unfinished(node, method, size, agent=None):
    """A request whose last byte does not come."""
    host, port = node.address.split(":")
    connection = socket.create_connection((host, int(port)))
    if "auto" in node.flags:
        connection = ssl._create_unverified_context().wrap_socket(connection)
    headers = {"host": node.address, "content-type": "application/grpc-web+proto", "content-length": size + 5}
    if agent:
        ((name, invocation),) = agent.headers(method.split("/")[-1])
        headers[name] = b64encode(invocation).decode()
    head = "".join(f"{name}: {value}\r\n" for name, value in headers.items())
    request = f"POST /kelbrant.v1.{method} HTTP/1.1\r\n{head}\r\n".encode() + b"\0" + size.to_bytes(4, "big")

    def send():
        with contextlib.suppress(OSError):  # the node has closed it
            connection.sendall(request + bytes(size - 1))
    threading.Thread(target=send, daemon=True).start()
    return connection


def script(text, **params):
    """The fields of a call that runs it for alpha."""
    return {"query": text, "params": struct(group_id="alpha", **params)}


# Numbers of three lists, which make many rows.
PRODUCT = "UNWIND $xs AS x UNWIND $xs AS y UNWIND $xs AS z"


# --- Beta ---

THINGS = 4000
WORDS = {"retrievers": [{"kind": "BM25", "index": "node_name_and_summary"}]}


def move_in(beta):
    """What beta has before anything happens."""
    beta.ExecuteCypher(query="UNWIND $ids AS id CREATE (:Thing {uuid: id, group_id: $group_id, name: 'tea'})",
                       params=struct(group_id="beta", ids=[id_of(i) for i in range(1, THINGS + 1)]))
    beta.UpsertGoal(group_id="beta", goal_id="rest", title="rest")


def add_label(beta, round):
    beta.ExecuteCypher(query=f"MERGE (n:Label{round % 500} {{uuid: $id, group_id: $group_id}})",
                       params=struct(group_id="beta", id=id_of(10_000 + round % 500)))


def read_things(beta, _):
    reply = beta.ExecuteCypher(query="MATCH (n:Thing) WHERE n.group_id = $group_id RETURN n.uuid, n.name",
                               params=struct(group_id="beta"))
    expect(len(reply.rows), THINGS)


def turn(text):
    return lambda beta, _: beta.AddEpisode(group_id="beta", session_id="monday", content=text,
                                           enrich_mode="ENRICH_MODE_DISABLED")


def come_back(beta, round):
    """Over a new connection, and so as a stranger until the gate has let the call pass."""
    newcomer = copy.copy(beta)
    newcomer.channel = own_channel(beta.node)
    with newcomer.channel:
        turn(b"tea" * 20_000)(newcomer, round)


USES = {
    "writes": turn(b"Ada met Bob."),
    "comes back": come_back,
    "writes much": turn(b"tea" * 50_000),
    "uploads": lambda beta, _: beta.AddDocument({"header": {"group_id": "beta"}}, {"data": b"tea" * 50_000}),
    "adds a label": add_label,
    "reads": read_things,
    "searches": lambda beta, _: beta.Search(group_ids=["beta"], query="tea", recipe=WORDS, limit=10),
    "lists goals": lambda beta, _: beta.ListGoals(group_id="beta"),
    "inspects a pack": lambda beta, _: beta.InspectPack(*upload(beta.pack, "inspect", "beta")),
}


class Beta(threading.Thread):
    """Uses a node all the time, and remembers how long it was let wait."""

    def __init__(self, agent, node):
        super().__init__(daemon=True)
        self.agent = copy.copy(agent)
        self.agent.node, self.agent.channel = node, own_channel(node)
        eventually(lambda: accepts(lambda: move_in(self.agent)))
        self.waits = []  # (seconds, use)
        self.rounds = 0
        self.refused = None
        self.is_over = False

    def run(self):
        for self.rounds in itertools.count():
            for use, call in USES.items():
                self.now = time.monotonic(), use
                try:
                    call(self.agent, self.rounds)
                except grpc.RpcError as error:
                    self.refused = f"{use}: {error.code().name}: {error.details()}"
                if self.refused or self.is_over:
                    return
                self.waits.append((time.monotonic() - self.now[0], use))

    def go_on(self):
        """Until there were some more rounds."""
        wanted = self.rounds + ROUNDS
        deadline = time.monotonic() + PATIENCE
        while self.rounds < wanted and not self.refused and time.monotonic() < deadline:
            time.sleep(0.01)

    def longest_wait(self):
        """Also that of a call which still has no answer."""
        self.is_over = True
        since, use = self.now
        return max(*self.waits, (time.monotonic() - since, use))


# --- The node ---

def memory_of(node, line):
    status = read(f"/proc/{node.process.pid}/status").decode()
    return int(re.search(rf"^{line}:\s*(\d+)", status, re.MULTILINE)[1]) << 10


def limit_memory(node):
    """Ends the node once it takes more than it has, as the kernel would."""
    process = node.process

    def watch():
        with contextlib.suppress(OSError, TypeError):  # it has ended
            while memory_of(node, "VmHWM") < MEMORY:
                time.sleep(0.02)
            print("the node takes more memory than it has")
            process.kill()
    threading.Thread(target=watch, daemon=True).start()


def processor_seconds(node):
    times = read(f"/proc/{node.process.pid}/stat").decode().rpartition(")")[2].split()[11:13]
    return sum(map(int, times)) / 100


def is_at_rest(node):
    before = processor_seconds(node)
    time.sleep(1)
    return processor_seconds(node) - before < 0.05


@contextlib.contextmanager
def on_cores(count):
    """What is started within this has no more."""
    all = os.sched_getaffinity(0)
    os.sched_setaffinity(0, random.sample(sorted(all), min(count, len(all))))
    yield
    os.sched_setaffinity(0, all)


def serves_beta(commit):
    """Whether beta waits no longer than allowed beside the offence. All else must hold each time."""
    budget = {"KELBRANT_MEMORY_BUDGET_BYTES": str(MEMORY)}
    with contextlib.ExitStack() as nodes:
        with on_cores(CORES):
            node, alpha, beta = nodes.enter_context(tenants("alpha", "beta", **budget))
        unoffended = nodes.enter_context(Node(*node.flags, data_dir="unoffended", **budget))
        alpha.commands = beta.commands = COMMANDS
        alpha.node, alpha.channel = node, own_channel(node)
        beta.pack = signed_pack(beta, 3, 3)
        limit_memory(node)
        betas = [Beta(beta, each) for each in (node, unoffended)]
        steps = commit(alpha)
        next(steps)
        for each in betas:
            each.start()
        for _ in steps:
            betas[0].go_on()
        (offended, use), (otherwise, _) = [each.longest_wait() for each in betas]
        alpha.channel.close()
        assert node.is_running(), "the node has ended"
        expect(betas[0].refused, None)
        print(f"beta waited {offended:.2f} s when it {use}, elsewhere {otherwise:.2f} s")
        print(f"the node took at most {memory_of(node, 'VmHWM') // MIB} MiB")
        eventually(lambda: is_at_rest(node), 120)  # it merges what alpha has written
        node.kill()
        node.start()
        limit_memory(node)
        beta.channel = node.client.channel
        eventually(lambda: accepts(lambda: USES["writes"](beta, 0)))
        return offended < WAIT + 3 * otherwise


def offence(commit):
    def beside_beta():
        # One long wait may be the machine's doing. One that comes each time is alpha's.
        for attempt in range(TRIES):
            os.mkdir(str(attempt))
            with contextlib.chdir(str(attempt)):
                if serves_beta(commit):
                    return
        raise AssertionError("beta has to wait for alpha")

    beside_beta.__name__ = commit.__name__
    return check(beside_beta)


# --- Who ends a node ---

@offence
def a_tree_with_a_whole_forest_of_children(alpha):
    request = {"group_id": "alpha", "root_name": "x", "children": [{"name": str(i)} for i in range(350_000)]}
    yield
    print(refusal(alpha.UpsertTree, **request))
    yield


@offence
def nodes_with_hundreds_of_labels(alpha):
    labels = "|".join(f"L{i}" for i in range(300))

    def create(ids):
        return refusal(alpha.ExecuteCypher, **script(
            f"UNWIND $ids AS id CREATE (:{labels} {{uuid: id, group_id: $group_id}})",
            ids=[id_of(id) for id in ids]))
    create([100_000])  # so that the labels are known, and whoever else adds some does not matter
    yield
    print(create(range(100_000, 140_000)))
    yield


@offence
def answers_that_nobody_reads(alpha):
    alpha.AddEpisode(group_id="alpha", session_id="monday", content=bytes(3_600_000),
                     enrich_mode="ENRICH_MODE_DISABLED")
    yield
    reader = begun(alpha, unread=True)
    answers = [reader.GetSessionBuffer(group_id="alpha", session_id="monday") for _ in range(1000)]
    yield
    print(sum(answer.is_active() for answer in answers), "answers are still open")


@offence
def answers_to_writing_scripts_that_nobody_reads(alpha):
    yield
    reader = begun(alpha, unread=True)
    answers = [reader.ExecuteCypher(**script(
        "MERGE (n {uuid: $id, group_id: $group_id}) WITH n UNWIND $xs AS x RETURN x, $padding",
        id=id_of(100_000), xs=list(range(100)), padding="x" * MIB)) for _ in range(200)]
    yield
    print(sum(answer.is_active() for answer in answers), "answers are still open")


@offence
def a_delegation_that_is_asked_for_again_and_again(alpha):
    large = delegation(alpha, meta={"note": "x" * 25_000})
    alpha.Put(delegations=[large])
    yield
    print(refusal(connect(alpha.node.address).Get, cids=[large["cid"]] * 100_000))
    yield


@offence
def uploads_of_strangers_that_do_not_end(alpha):
    yield
    held = [unfinished(alpha.node, "DelegationService/Put", MIB) for _ in range(280)]
    yield
    del held


@offence
def connections_of_strangers_by_the_thousand(alpha):
    yield
    held = [unfinished(alpha.node, "DelegationService/Put", 60_000) for _ in range(9000)]
    yield
    assert memory_of(alpha.node, "VmHWM") < MEMORY // 4
    del held


def http2_frame(kind, flags, stream, payload=b""):
    return len(payload).to_bytes(3, "big") + bytes([kind, flags]) + stream.to_bytes(4, "big") + payload


def http2_header(name, value):
    return b"\0" + bytes([len(name)]) + name.encode() + bytes([len(value)]) + value.encode()


CALL = b"".join(http2_header(*header) for header in {
    ":method": "POST", ":scheme": "http", ":authority": "localhost",
    ":path": "/kelbrant.v1.QueryService/Search", "content-type": "application/grpc"}.items())
HEADERS, CONTINUATION, END_HEADERS = 1, 9, 4
LONG_HEADER = b"\x40\1a\x7f\xa1\x1e" + b"x" * 4000  # from now on, AGAIN stands for it
AGAIN = b"\xbe"


def send_over_http2(node, *frames):
    host, port = node.address.split(":")
    connection = socket.create_connection((host, int(port)))
    with contextlib.suppress(OSError):  # the node has closed it
        connection.sendall(b"PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" + http2_frame(4, 0, 0) + b"".join(frames))
    return connection


@offence
def headers_of_strangers_that_are_short_only_on_the_wire(alpha):
    has_left = threading.Event()

    def work():
        while not has_left.is_set():
            with contextlib.suppress(OSError), send_over_http2(
                    alpha.node, http2_frame(HEADERS, 0, 1, CALL + LONG_HEADER),
                    *[http2_frame(CONTINUATION, 0, 1, AGAIN * 16_000)] * 8) as connection:
                connection.recv(1 << 16, socket.MSG_WAITALL)
    yield
    for _ in range(64):
        threading.Thread(target=work, daemon=True).start()
    yield
    has_left.set()


@offence
def calls_of_strangers_that_do_not_end(alpha):
    yield
    held = [send_over_http2(
        alpha.node, http2_frame(HEADERS, END_HEADERS, 1, CALL + LONG_HEADER),
        *[http2_frame(HEADERS, END_HEADERS, call, CALL + AGAIN * 3) for call in range(3, 2000, 2)])
        for _ in range(50)]
    yield
    assert memory_of(alpha.node, "VmHWM") < MEMORY // 4
    del held


@check
def strangers_do_not_stop_a_cluster():
    with Cluster(3, "--tls", "auto", "--tls-accept-first", "--owner-shards", "1") as cluster:
        def longest_wait():
            waits = []
            for size in [4 * MIB - 1000, 10] * 5:
                began = time.monotonic()
                cluster.call("AddEpisode", group_id="beta", session_id="monday", content=bytes(size))
                waits.append(time.monotonic() - began)
            return max(waits)

        longest_wait()  # which also elects a leader
        otherwise = longest_wait()
        held = [unfinished(node, "RaftService/Deliver", 16 * MIB) for node in cluster.nodes for _ in range(7)]
        time.sleep(1)
        offended = longest_wait()
        print(f"a write took {offended:.2f} s, before {otherwise:.2f} s")
        assert offended < WAIT + 3 * otherwise
        del held


# --- Who takes what all share ---

@offence
def large_scripts_that_take_their_time(alpha):
    padding = "x" * (4 * MIB - 10_000)
    yield
    again_and_again(70, alpha.ExecuteCypher, **script(
        f"{PRODUCT} WITH x, y, z ORDER BY y, -x, z RETURN count(*)", xs=list(range(300)), padding=padding))
    yield


@offence
def uploads_that_trickle(alpha):
    yield
    held = [unfinished(alpha.node, "MemoryService/AddEpisode", 4 * MIB - 1, alpha) for _ in range(70)]
    yield
    del held


@offence
def scripts_at_the_limit_of_their_memory(alpha):
    yield
    again_and_again(4, alpha.ExecuteCypher, **script(
        f"{PRODUCT} WITH collect([x, y, z]) AS all {PRODUCT} RETURN count(*), size(all)", xs=list(range(100))))
    yield


@offence
def large_scripts_by_the_dozen(alpha):
    size = 4_000_000
    kinds = [f"RETURN {'1,' * (size // 2)}1", f"UNWIND [{'[],' * (size // 3)}1] AS x RETURN x",
             f"MATCH (n) SET {'n:A,' * (size // 4)}n:A", f"RETURN '{'a' * size}'"]
    yield
    for kind in kinds:
        again_and_again(6, alpha.ExecuteCypher, query=kind)
    yield


@offence
def labels_without_end(alpha):
    yield
    names, at_once = itertools.count(), 999
    while at_once > 0:
        labels = "".join(f":New{next(names)}" for _ in range(at_once))
        if not accepts(alpha.ExecuteCypher, **script(
                f"MERGE (n {{uuid: $id, group_id: $group_id}}) SET n{labels}", id=id_of(1 << 64))):
            at_once //= 2
    print(next(names), "labels")
    yield


names = itertools.count()


def create_elsewhere(agent, label, before="", **params):
    """In a new group each time. Only later is it refused for that."""
    number = next(names)
    return agent.ExecuteCypher(
        query=f"{before} MERGE (n:{label} {{uuid: $id, group_id: $group_id}})",
        params=struct(group_id=f"group-{number}", id=id_of((1 << 64) + number), **params))


def take_all_names(*agents):
    for agent, at_once in zip(itertools.cycle(agents), [990] * 70 + [100] * 20 + [10] * 20 + [1] * 20):
        refusal(create_elsewhere, agent=agent, label="|".join(f"New{next(names)}" for _ in range(at_once)))


@offence
def one_grant_under_many_names(alpha):
    """It does not name its group, so the requests do."""
    agent = agent_of(alpha.node, "unnamed", "--command", "/memory", "--subject", alpha.grant["subject"])
    agent.commands, agent.channel = COMMANDS, alpha.channel
    yield
    take_all_names(agent)
    calls = [create_elsewhere(begun(agent), "Entity", f"{PRODUCT} WITH x, y, z WHERE x + y = z "
                              "WITH count(*) AS c", xs=list(range(45))) for _ in range(800)]
    yield
    print(sum(not call.done() for call in calls), "scripts still go on")


@offence
def many_rights_from_one_grant(alpha):
    """That to a document is earned by whoever holds its bytes."""
    def earned():
        document = os.urandom(5000)
        alpha.upload(document)
        return eventually(lambda: proven(document))

    def proven(document):
        with contextlib.suppress(grpc.RpcError):  # only so many a second
            return alpha.prove_possession(document)
    readers = [earned() for _ in range(250)]
    for reader in readers:
        reader.Put(delegations=reader.proofs)
    request = query_pb2.CypherRequest(
        query=f"{PRODUCT} WITH x, y, z WHERE x + y = z RETURN count(*)",
        params=struct(xs=list(range(400)))).SerializeToString()
    yield
    take_all_names(*readers)
    calls = flood(alpha.channel, "QueryService/ExecuteCypher", request,
                  *(reader.invocation("/memory") for reader in readers))
    yield
    print(sum(not call.done() for call in calls), "scripts still go on")


@offence
def a_pack_in_which_each_node_has_a_label_of_its_own(alpha):
    nodes = [pack_pb2.PackNode(local_id=i.to_bytes(16, "big"), labels=[f"Own{i}"]) for i in range(25_000)]
    pack = sign(Pack(core_of(alpha.key), nodes).write(), alpha.key)
    yield
    began = time.monotonic()
    alpha.InstallPack(*upload(pack, "install", "alpha"))
    print(f"installed in {time.monotonic() - began:.1f} s")
    yield


@offence
def packs_that_take_long_to_check(alpha):
    texts = ["".join([os.urandom(10_000).hex(), "ab " * 320_000]) for _ in range(100)]
    nodes = [pack_pb2.PackNode(local_id=i.to_bytes(16, "big"), labels=["Person"], summary=text)
             for i, text in enumerate(texts)]
    pack = sign(Pack(core_of(alpha.key), nodes).write(items_in_frame=7), alpha.key)
    yield
    again_and_again(8, lambda: alpha.InspectPack(*upload(pack, "inspect", "alpha")))
    yield


@offence
def goals_by_hundreds_of_callers(alpha):
    yield
    again_and_again(256, alpha.UpsertGoal, group_id="alpha", goal_id="x", title="x")
    yield


@offence
def turns_of_many_megabytes(alpha):
    yield
    again_and_again(16, alpha.AddEpisode, group_id="alpha", session_id="monday",
                    content=bytes(4 * MIB - 1000), enrich_mode="ENRICH_MODE_DISABLED")
    yield


@offence
def uploads_of_large_documents(alpha):
    yield
    again_and_again(4, lambda: alpha.upload(os.urandom(8 * MIB)))
    yield


@offence
def subscriptions_by_the_thousand(alpha):
    yield
    streams = [alpha.Subscribe(group_id="alpha", context_text=str(i)) for i in range(8000)]
    yield
    print(sum(stream.is_active() for stream in streams), "subscriptions are still open")


def befriend(alpha, person, facts=20_000, at_once=2000, id=None, link="-[:KNOWS {}]->"):
    """Gives somebody that many facts, each about somebody else."""
    id = id or id_of(person << 64)
    ids = ({"fact": id_of((person << 64) + 2 * i), "other": id_of((person << 64) + 2 * i + 1)}
           for i in range(1, facts + 1))
    link = link.format("{uuid: id.fact, group_id: $group_id}")
    for _ in range(0, facts, at_once):
        alpha.ExecuteCypher(**script(
            "UNWIND $ids AS id CREATE (:Entity {uuid: $person, group_id: $group_id, name: $person})"
            f"{link}(:Entity {{uuid: id.other, group_id: $group_id, name: id.other}})",
            person=id, ids=list(itertools.islice(ids, at_once))))
    return id


@offence
def forgetting_somebody_with_many_facts(alpha):
    person = befriend(alpha, 1)
    yield
    print(refusal(alpha.ExecuteCypher, **script("MATCH (n {uuid: $id}) DETACH DELETE n", id=person)))
    yield


@offence
def one_change_of_very_many_relationships(alpha):
    for person in 1, 2, 3:
        befriend(alpha, person, 35_000, 5000)
    yield
    for count in 100_000, 50_000, 25_000:
        print(count, refusal(alpha.ExecuteCypher, **script(
            "MATCH (:Entity {group_id: $group_id})-[e]->() WITH e LIMIT $count DELETE e", count=count)))
    yield


@offence
def merging_somebody_with_many_facts(alpha):
    person, same = befriend(alpha, 1), befriend(alpha, 2)
    admin = agent_of(alpha.node, "admin", "--command", "/admin")
    yield
    print(refusal(admin.MergeEntities, group_id="alpha", winner_uuid=person, loser_uuids=[same],
                  reason="x", confirm=True))
    yield


@offence
def somebody_with_many_facts_in_the_place_of_a_goal(alpha):
    """Whoever knows the name of another tenant's goal can tell its uuid."""
    befriend(alpha, 1, 100_000, id=str(uuid.UUID(bytes=blake3(b"kelbrant.goal.v1gamma\0rest")[:16])))
    gamma = agent_of(alpha.node, "gamma", "--command", "/memory", "--group", "gamma")
    yield
    expect(refusal(gamma.UpsertGoal, group_id="gamma", goal_id="rest", title="rest"), "none")
    yield


@offence
def a_step_of_many_plans(alpha):
    """One of which is the step itself, so that the way up has no end."""
    step = befriend(alpha, 1, 200_000, 5000, link="<-[:IS_PART_OF {}]-")
    alpha.ExecuteCypher(**script("MATCH (n {uuid: $id}) MERGE (n)-[:IS_PART_OF {uuid: $loop, group_id: "
                                 "$group_id}]->(n)", id=step, loop=id_of(1 << 100)))
    yield
    again_and_again(4, alpha.AddChild, group_id="alpha", parent_uuid=uuid.UUID(step).bytes, name="x")
    yield


@offence
def long_lists_in_many_nodes(alpha):
    yield
    again_and_again(4, alpha.ExecuteCypher, **script(
        "UNWIND $ids AS id CREATE (n {uuid: id, group_id: $group_id, x: $xs})",
        xs=list(range(1536)), ids=[id_of(100_000 + i) for i in range(2000)]))
    yield


@offence
def imports_of_long_lists(alpha):
    """By eight tenants."""
    agents = [agent_of(alpha.node, f"importer-{i}", "--command", "/memory", "--group", f"group-{i}")
              for i in range(8)]
    yield
    for agent in agents:
        agent.channel, group = alpha.channel, agent.grant["group"]
        again_and_again(1, agent.ExecuteCypher, query=(
            "UNWIND $ids AS id CREATE (n {uuid: id, group_id: $group_id, x: $xs})"), params=struct(
                group_id=group, xs=list(range(300)), ids=[derived_id(group, i) for i in range(10_000)]))
    yield


@offence
def texts_of_many_words(alpha):
    words = "".join(f"{word:04x} " for word in range(150_000))
    yield
    print(refusal(alpha.ExecuteCypher, **script(
        "UNWIND $ids AS id CREATE (:Entity {uuid: id, group_id: $group_id, name: 'x', summary: $words})",
        words=words, ids=[id_of(100_000 + i) for i in range(10)])))
    yield


@offence
def siblings_by_the_thousand(alpha):
    root = alpha.UpsertTree(group_id="alpha", root_name="x").uuid
    for _ in range(10):
        accepts(alpha.UpsertTree, group_id="alpha", root_uuid=root,
                children=[{"name": os.urandom(9).hex()} for _ in range(5000)])
    yield
    again_and_again(16, lambda: alpha.AddChild(group_id="alpha", parent_uuid=root, name=os.urandom(9).hex()))
    yield


@offence
def scripts_that_only_compute(alpha):
    yield
    again_and_again(8 * os.cpu_count(), alpha.ExecuteCypher, **script(
        f"{PRODUCT} WITH x, y, z WHERE x + y = z RETURN count(*)", xs=list(range(400))))
    yield


@offence
def searches_by_the_thousand(alpha):
    """Each of 100 words, with 2,000 retrievers."""
    request = search_pb2.SearchRequest(
        group_ids=["alpha"], query=" ".join(f"tea{i}" for i in range(100)),
        recipe={"retrievers": WORDS["retrievers"] * 2000}).SerializeToString()
    yield
    calls = flood(alpha.channel, "QueryService/Search", request, alpha.invocation("/memory/search"))
    yield
    print(sum(not call.done() for call in calls), "searches still go on")


def newcomers_to_beta(node):
    return [agent_of(node, f"newcomer-{i}", "--command", "/memory", "--group", "beta") for i in range(10)]


def check_waits_of(newcomers):
    waits = []
    for newcomer in newcomers:
        began = time.monotonic()
        newcomer.ListGoals(group_id="beta")
        waits.append(time.monotonic() - began)
    print(f"a newcomer waited {max(waits):.2f} s")
    assert max(waits) < WAIT


LIST_GOALS = "MemoryService/ListGoals", memory_pb2.ListGoalsRequest(group_id="alpha").SerializeToString()


@check
def chains_of_proofs_that_are_new_each_time():
    """As they are more than the node remembers."""
    with tenants("alpha", "beta") as (node, alpha, _):
        newcomers = newcomers_to_beta(node)
        grant, invocations = alpha.proofs, []
        for _ in range(4):
            alpha.proofs = grant + [delegation(alpha, meta={"note": "x" * 60_000}) for _ in range(30)]
            for i in range(0, 31, 10):
                alpha.Put(delegations=alpha.proofs[i:i + 10])
            invocations.append(alpha.invocation("/memory/goal"))
        calls = flood(own_channel(node), *LIST_GOALS, *invocations)
        check_waits_of(newcomers)
        print(sum(call.done() for call in calls), "calls had ended")


@check
def claims_to_the_group_of_another():
    """With a proof that takes a while to read before it turns out to have nothing to do with it, and more
    behind it that nobody has to read."""
    with contextlib.ExitStack() as nodes:
        with on_cores(CORES):
            node, alpha, beta = nodes.enter_context(tenants("alpha", "beta"))
        newcomers = newcomers_to_beta(node)
        slow = delegation(alpha, meta={str(i): [1] * 60 for i in range(130)})
        alpha.proofs = [slow] + [delegation(alpha, meta={"note": "x" * 60_000}) for _ in range(15)]
        alpha.Put(delegations=alpha.proofs)
        alpha.grant["subject"] = beta.grant["subject"]
        calls = [flood(own_channel(node), *LIST_GOALS, alpha.invocation("/memory/goal")) for _ in range(4)]
        check_waits_of(newcomers)
        del calls
        assert memory_of(node, "VmHWM") < 1024 * MIB


@check
def letters_with_many_accents():
    """To a model on the node's own processor, they are as any other letter."""
    letter = "a" + "\u0301\u0323" * 150_000
    place_model("model", f"{MODELS}/bert")
    with Node() as node:
        provider = {"id": "earlier", "kind": "PROVIDER_KIND_OPENAI_COMPAT", "base_url": "http://127.0.0.1:1"}
        eventually(lambda: accepts(node.client.UpsertProvider, provider=provider))
        node.client.SetEmbedder(embedder={"kind": "EMBEDDER_KIND_REMOTE", "provider_id": "earlier",
                                          "model_id": "m", "dim": 4})
        for name in letter, "tea":
            node.client.ExecuteCypher(
                query="CREATE (n:Entity {uuid: $id, group_id: 'g', name: $name}) "
                      "WITH n CALL db.create.setNodeVectorProperty(n, 'name_embedding', [1, 2, 3, 4])",
                params=struct(id=id_of(len(name)), name=name))
        configure_provider(node, "--reembed", "--local-embedder", "model", "32")
        eventually(lambda: not node.client.GetLlmConfig().reembed_in_progress)

        def found(client, query):
            return len(client.Search(group_ids=["g"], query=query, limit=10,
                                     recipe={"retrievers": [{"kind": "COSINE"}]}).results)

        others = connect(node.address)
        again_and_again(16, lambda: found(others, letter))
        waits = []
        for _ in range(ROUNDS):
            began = time.monotonic()
            expect(found(node.client, "tea"), 2)
            waits.append(time.monotonic() - began)
        others.channel.close()
        print(f"a search took at most {max(waits):.2f} s")
        assert max(waits) < WAIT


# --- Who waits for a model ---

BY_MEANING = {"retrievers": [{"kind": "COSINE"}]}
TURN = b"I am Ada. I work at Acme and live in Berlin."


def add_turns(node, *groups):
    for group in groups:
        node.client.AddEpisode(group_id=group, session_id="monday", content=TURN)


@check
def turns_beside_searches_without_pause():
    for places in "1", "6":
        with node_with_models("--story", STORY, data_dir=places, KELBRANT_LLM_MAX_INFLIGHT=places) as (node, models, _):
            models.script({"route": "embeddings", "delay": 0.05})
            again_and_again(12, connect(node.address).Search, group_ids=["alpha"], query="tea", recipe=BY_MEANING)
            eventually(lambda: len(models.requests("embeddings")) > 24)
            add_turns(node, "beta")
            eventually(lambda: node.client.ExecuteCypher(
                query="MATCH ()-[f {group_id: $group_id, fact: 'Ada works at Acme.'}]->() RETURN f.uuid",
                params=struct(group_id="beta")).rows, PATIENCE)


@check
def searches_beside_long_chats():
    with node_with_models() as (node, models, _):
        models.script({"route": "chat", "delay": 600})
        add_turns(node, *map(str, range(20)))
        again_and_again(20, connect(node.address).Generate, user="Tell me a story.")
        chats = eventually(lambda: len(models.requests("chat")) >= 5 and len(models.requests("chat")))
        node.client.Search(group_ids=["beta"], query="tea", recipe=BY_MEANING)
        expect(len(models.requests("chat")), chats)  # so none of them has ended


@check
def searches_whose_model_does_not_answer():
    with node_with_models() as (node, models, _):
        # Clues are asked for once, and not for long.
        models.script({"route": "chat", "delay": 600})
        for _ in range(3):
            node.client.Search(group_ids=["beta"], query="Explain tea", recipe=WORDS)
        expect(len(models.requests("chat")), 1)

        # What a provider says may repeat the question.
        models.script({"route": "embeddings", "status": 503, "body": "busy with 'my diagnosis'",
                       "headers": {"Retry-After": "60"}})
        search = {"query": "my diagnosis", "recipe": BY_MEANING}
        assert "busy with 'my diagnosis'" in refusal(node.client.Search, group_ids=["alpha"], **search)
        others = refusal(node.client.Search, group_ids=["beta"], **search)
        assert "the embedder does not answer: HTTP 503" in others and "busy" not in others, others


def learn(node, group):
    add_turns(node, group)
    eventually(lambda: node.client.ExecuteCypher(
        query="MATCH ()-[f {group_id: $group_id}]->({name: 'Acme'}) WHERE f.fact <> '' RETURN f.uuid",
        params=struct(group_id=group)).rows, PATIENCE)


@check
def turns_beside_small_documents_by_the_thousand():
    with node_with_models("--story", STORY) as (node, models, _):
        models.script({"route": "chat", "contains": "Leaflet", "delay": 0.2})
        for _ in range(1000):
            node.client.AddDocument({"header": {"group_id": "alpha", "media_type": "text/plain"}},
                                    {"data": f"Leaflet {os.urandom(2048).hex()}".encode()})
        learn(node, "zeta")  # by name, the documents come first


@check
def turns_about_somebody_of_whom_a_script_has_written_much():
    """Models with a short context refuse more."""
    with node_with_models("--story", STORY) as (node, models, _):
        node.client.ExecuteCypher(
            query="CREATE (:Entity {uuid: $id, group_id: 'beta', name: 'Ada', summary: $text})",
            params=struct(id=id_of(1), text="She was born. " * 20_000))
        learn(node, "beta")
        asked = [json.dumps(chat["body"]) for chat in models.requests("chat")]
        assert any("She was born." in prompt for prompt in asked)
        assert max(map(len, asked)) < 20_000, max(map(len, asked))


@offence
def packs_that_trickle(alpha):
    """From a tenant with four groups."""
    def trickle(group, id):
        yield {"header": {"operation_id": id, "inspect": {"recipient_group_id": group}}}
        for offset in itertools.count():
            yield {"operation_id": id, "offset": offset, "bytes": b"x"}
            time.sleep(10)
    agents = [agent_of(alpha.node, name, "--command", "/memory", "--group", name)
              for name in ("alpha-1", "alpha-2", "alpha-3", "alpha-4")]
    for agent in agents:
        agent.ListGoals(group_id=agent.grant["group"])
    inspect = alpha.channel.stream_unary("/kelbrant.v1.PackService/InspectPack",
                                         lambda fields: pack_pb2.PackChunk(**fields).SerializeToString())
    yield
    calls = [inspect.future(trickle(agent.grant["group"], str(i)),
                            metadata=[("ucan-invocation-bin", agent.invocation("/memory/pack/read"))])
             for agent in agents for i in range(4)]
    yield
    print(sum(not call.done() for call in calls), "packs are still on their way")


@check
def what_others_have_does_not_slow_lists():
    with tenants("alpha", "beta") as (_, alpha, beta):
        beta.commands = COMMANDS

        def quickest(list):
            def once():
                began = time.monotonic()
                list(group_id="beta")
                return time.monotonic() - began
            return min(once() for _ in range(20))

        def find_ada(group_id):
            beta.ExecuteCypher(query="MATCH (n:Entity {name: 'Ada'}) RETURN n",
                               params=struct(group_id=group_id))

        lists = beta.ListGoals, beta.FindProcedures, beta.ListConflicts, find_ada
        before = [quickest(list) for list in lists]
        for first in range(1, 50_000, 5000):
            alpha.ExecuteCypher(**script(
                "UNWIND $ids AS id "
                "CREATE (:Goal|Procedure|Conflict|Entity {uuid: id, group_id: $group_id, name: 'Ada'})",
                ids=[id_of(first + i) for i in range(5000)]))
        # Not at once: the machine may be busy with other things, such as what was just written.
        eventually(lambda: all(quickest(list) < 3 * earlier + 0.002
                               for list, earlier in zip(lists, before)), PATIENCE)


# --- What works in the background ---

def ids_in_parts(first, count, size=2000):
    """For scripts that each write a part of them."""
    for begin in range(first, first + count, size):
        yield [id_of(id) for id in range(begin, min(begin + size, first + count))]


def dream_to_its_end(agent, group, operation):
    job = agent.TriggerDream(group_id=group, op=operation).job_uuid
    eventually(lambda: agent.GetDreamStatus(group_id=group, job_uuid=job).state >= 3)


@offence
def thousands_of_facts_between_two_nodes(alpha):
    for relation, first in (("LOVES", 100_000), ("HATES", 200_000)):
        for ids in ids_in_parts(first, 8000):
            alpha.ExecuteCypher(**script(
                "UNWIND $ids AS id CREATE (:Person {uuid: $ada, group_id: $group_id})"
                f"-[:{relation} {{uuid: id, group_id: $group_id}}]->"
                "(:Person {uuid: $bob, group_id: $group_id})", ids=ids, ada=id_of(90_001), bob=id_of(90_002)))
    yield
    dream_to_its_end(alpha, "alpha", "DREAM_OP_CONTRADICTION")
    yield
    expect(values(alpha.ExecuteCypher(**script("MATCH (c:Conflict) RETURN count(c)"))), [[100]])


@offence
def thousands_of_procedures_without_facts(alpha):
    """A pack can bring them, too, and the node looks at them by itself."""
    for ids in ids_in_parts(100_000, 10_000):
        alpha.ExecuteCypher(**script("UNWIND $ids AS id CREATE (:Procedure {uuid: id, group_id: $group_id})",
                                     ids=ids))
    for ids in ids_in_parts(200_000, 20_000):
        alpha.ExecuteCypher(**script(
            "UNWIND $done AS done CREATE (:Entity {uuid: done[0], group_id: $group_id, action: done[1], "
            "consolidated_at: 1})", done=[[id, ids[i // 2]] for i, id in enumerate(ids)]))
    yield
    dream_to_its_end(alpha, "alpha", "DREAM_OP_ABSTRACTION")
    yield
    for found, count in (("(found:Procedure)", 20_000), ("()-[found:SUPERSEDES]->()", 0)):
        expect(values(alpha.ExecuteCypher(**script(f"MATCH {found} RETURN count(found)"))), [[count]])


STATES, TELLINGS = 25, 4096


def said_often(state, facts):
    """What a fact remembers after years in which one state followed the other."""
    first = state * TELLINGS
    return b64encode(History(
        tellings=[{"said_us": (first + i) * 1_000_000, "turn": uuid.UUID(int=first + i + 1).bytes}
                  for i in range(TELLINGS)],
        bonds=[{"fact": uuid.UUID(other).bytes, "over_until_us": (1 << 63) - 1}
               for other in facts if other != facts[state]]).SerializeToString()).decode()


@offence
def corrections_of_what_was_said_very_often(alpha):
    facts = [id_of(100_000 + state) for state in range(STATES)]
    for state, fact in enumerate(facts):
        alpha.ExecuteCypher(**script(
            "CREATE (:Entity {uuid: $pump, group_id: $group_id})-[:RELATES_TO {uuid: $fact, fact: $fact, "
            "group_id: $group_id, fact_history: $history}]->(:Entity {uuid: $state, group_id: $group_id})",
            pump=id_of(90_001), state=id_of(200_000 + state), fact=fact, history=said_often(state, facts)))
    dates = itertools.count(1)

    def correct():
        alpha.ExecuteCypher(**script("MATCH ()-[f {uuid: $fact}]->() SET f.valid_at = $date",
                                     fact=facts[0], date=next(dates)))
    correct()
    yield
    again_and_again(4, correct)
    yield
    print(next(dates), "corrections")


@check
def turns_about_what_was_said_very_often():
    """They cost little more than one that says something new, and not minutes."""
    def turn(number, who, relation):
        fact = {"fact": f"{who} {relation} {number}.", "edge": [who, relation, f"state {number}"]}
        return {"text": f"{who} {relation} {number} now.", "facts": [fact]}
    states = [turn(state, "pump", "IS") for state in range(STATES)]
    news = [turn(number, "cat", "LIKES") for number in range(STATES)]

    with node_with_models() as (node, models, call):
        models.post("story", {"turns": states + news, "one_at_a_time": ["IS"]})

        def seconds_for(turn):
            began = time.monotonic()
            call("AddEpisode", group_id="g", session_id="s", content=turn["text"].encode())
            while any(told.state != ENRICH_STATE_ENRICHED for told in
                      call("ListEnrichmentCheckpoints", group_id="g").checkpoints):
                assert time.monotonic() < began + PATIENCE
            return time.monotonic() - began

        for state in states:
            seconds_for(state)
        facts = [values(call("ExecuteCypher", params=struct(fact=state["facts"][0]["fact"]),
                             query="MATCH ()-[f {fact: $fact}]->() RETURN f.uuid"))[0][0] for state in states]
        for state, fact in enumerate(facts):
            call("ExecuteCypher", query="MATCH ()-[f {uuid: $fact}]->() SET f.fact_history = $history",
                 params=struct(fact=fact, history=said_often(state, facts)))
        # By turns, since the machine may be busy for a while.
        often, new = map(min, zip(*(map(seconds_for, both) for both in zip(states, news))))
        print(f"{often:.3f} s, and {new:.3f} s for what is new")
        assert often < 10 * new + WAIT  # on a busy machine


# --- What goes on after its caller has left ---

@offence
def reviews_without_end(alpha):
    reviews = [{"reviewer_id": "x", "content": "x"}] * 200_000
    yield
    call = begun(alpha).AddEpisode(group_id="alpha", session_id="monday", content=b"x",
                                   attached_reviews=reviews)
    yield
    call.cancel()


@offence
def delegations_that_are_put_by_many(alpha):
    many = [delegation(alpha) for _ in range(2000)]
    yield
    calls = [begun(alpha).Put(delegations=many) for _ in range(64)]
    yield
    for call in calls:
        call.cancel()


@check
def a_talk_of_long_turns_has_a_context():
    talk = {"group_id": "g", "session_id": "s"}
    with Node(KELBRANT_MEMORY_BUDGET_BYTES=str(2048 * MIB)) as node:
        for _ in range(20):
            node.client.AddEpisode(content=b"Green tea. " + b" " * 3_000_000, enrich_mode="ENRICH_MODE_DISABLED",
                                   **talk)
        context = node.client.GetMemoryContext(brief_mode=2, focus_query="tea", **talk)
        expect((len(context.items), context.brief), (20, "Green tea."))


@offence
def the_context_of_a_long_talk(alpha):
    for _ in range(64):
        alpha.AddEpisode(group_id="alpha", session_id="monday", content=b"Tea. " * (4 * MIB // 5 - 100),
                         enrich_mode="ENRICH_MODE_DISABLED")
    yield
    call = begun(alpha).GetMemoryContext(group_id="alpha", session_id="monday", brief_mode=2,
                                         focus_query="tea")
    yield
    call.cancel()


# --- What is stored for a caller ---

def delegation(agent, **fields):
    """One that the agent has made for itself."""
    envelope = seal(agent.key, "ucan/dlg@1.0.0-rc.1", {
        "iss": agent.grant["audience"], "aud": agent.grant["audience"], "sub": agent.grant["subject"],
        "cmd": "/memory", "pol": [], "exp": None, "nbf": None, "meta": {}, "nonce": os.urandom(16), **fields})
    return {"cid": bytes.fromhex("01711220") + hashlib.sha256(envelope).digest(), "envelope": envelope}


@check
def what_is_stored_for_a_caller_has_an_end():
    with tenants("alpha") as (_, alpha):
        alpha.ListGoals(group_id="alpha")
        passing = delegation(alpha, exp=int(time.time()) + 2)
        alpha.Put(delegations=[passing])
        eventually(lambda: not alpha.Get(cids=[passing["cid"]]).delegations)
        assert refusal(alpha.TriggerDream, group_id="alpha", op=1, params=bytes(1 * MIB)) != "none"


@check
def what_a_revoked_right_has_stored_goes():
    with tenants("alpha") as (node, _):
        admin = agent_of(node, "admin", "--command", "/admin/revoke")
        operator = granted("operator", "--command", "/memory", "--group", "alpha")

        def hire(name):
            did = keygen(name, "--identity")
            run(KELBRANT, "delegate", "--chain-from", operator[1], "--key", operator[0], "--to", did,
                "--expires", "1d", "--out", f"{name}/grant.json")
            return Agent(f"{name}/identity.key", f"{name}/grant.json", node.client.channel)

        busy, late = hire("busy"), hire("late")
        eventually(lambda: refusal(busy.GetSessionBuffer, group_id="alpha", session_id="monday") == "none")
        while refusal(busy.Put, delegations=[
                delegation(busy, meta={"note": "x" * 60_000}) for _ in range(16)]) == "none":
            pass
        while refusal(busy.Put, delegations=[delegation(busy)]) == "none":
            pass
        ask = {"group_id": "alpha", "session_id": "monday"}
        assert refusal(late.GetSessionBuffer, **ask).startswith("RESOURCE_EXHAUSTED")
        admin.Revoke(cid=busy.proofs[-1]["cid"])
        eventually(lambda: refusal(late.GetSessionBuffer, **ask) == "none")


@check
def a_script_that_reads_for_long_keeps_little():
    with Node(KELBRANT_MEMORY_BUDGET_BYTES=str(512 * MIB)) as node:
        def replace():
            for goal in range(20):
                node.client.UpsertGoal(group_id="alpha", goal_id=str(goal), title="x",
                                       attributes={"text": os.urandom(400_000).hex()})

        def stored():
            return sum(os.path.getsize(table) for table in glob.glob("data/data-*/cf-*/*.?log")) // MIB

        replace()
        reader = begun(node.client).ExecuteCypher(**script(
            f"{PRODUCT} WITH x, y, z WHERE x + y = z RETURN count(*)", xs=list(range(2000))))
        time.sleep(1)
        for _ in range(30):
            replace()
        print("while a script reads, there are", stored(), "MiB")
        assert not reader.done()
        assert stored() < 100
        reader.cancel()


@check
def scripts_that_look_through_many_facts_keep_to_the_budget():
    budget = 512 * MIB
    with Node(KELBRANT_MEMORY_BUDGET_BYTES=str(budget)) as node:
        person = befriend(node.client, 1, 200_000, 5000)
        node.kill()  # as it keeps for seconds what it has freed, and writes much on many cores
        node.start()
        calls = [begun(node.client).ExecuteCypher(**script(
            "MATCH (n {uuid: $id})-[r]->(m) WHERE size(split(r.uuid, '0')) = 99 RETURN count(r)", id=person))
            for _ in range(150)]
        eventually(lambda: all(call.done() for call in calls))
        print("the node took at most", memory_of(node, "VmHWM") // MIB, "MiB")
        assert memory_of(node, "VmHWM") < budget


# --- Scripts ---

MANY = 100_000


def listed(item, count=MANY):
    return ", ".join(item.format(i) for i in range(count))


def any_of(test, doublings):
    for _ in range(doublings):
        test = f"({test} OR {test})"
    return test


# `s` has 32 MiB of equal letters, and `h` half of it: `h + 'b'` is the worst text to search for.
DOUBLED = "UNWIND ['aa'] AS h" + " WITH h + h AS h" * 23 + " WITH h, h + h AS s"

# Scripts that would run for minutes without limits.
ENDLESS = {
    "a search in a text": f"{DOUBLED} RETURN s CONTAINS (h + 'b')",
    "a split": f"{DOUBLED} RETURN size(split(s, h + 'b'))",
    "many looks at one text": f"{DOUBLED} RETURN {listed('size(s) AS c{}')}",
    "operators on one text": f"{DOUBLED} RETURN 1{' + size(s)' * 4000}",
    "copies of one text": f"{DOUBLED} WITH {listed('s AS c{}')} RETURN 1",
    "sort keys": f"UNWIND [1, 2] AS x RETURN {listed('x + {0} AS c{0}', 60_000)}, count(*) "
                 f"ORDER BY {listed('x + {}', 60_000)}",
    "sorted rows": "UNWIND $xs AS x UNWIND $xs AS y UNWIND $xs[..30] AS z RETURN x, y ORDER BY y, -x, z",
    "list comprehensions": f"UNWIND [1] AS x RETURN {listed('[y IN [x] | y]', 2 * MANY)}",
    "map entries": f"UNWIND $xs AS x RETURN {{{', '.join(f'k{i}: x' for i in range(3 * MANY, 0, -1))}}}",
    "labels": f"MATCH (n) SET n{''.join(f':L{i}' for i in range(2 * MANY))}",
    "properties": f"MATCH (n) CREATE ({{uuid: n.uuid, {', '.join(f'k{i}: 1' for i in range(3 * MANY, 0, -1))}}})",
    "rows": "MATCH (n) UNWIND $xs AS x UNWIND $xs AS y UNWIND $xs AS z SET n.x = x",
    "the plan of many tests": f"MATCH (a){'-[]->(a)' * 4900} WHERE "
                              f"{' AND '.join(['a.uuid = [zz' + ',1' * 400 + ']'] * 1000)} RETURN 1",
    "the plan of a test": f"MATCH (a){'-[]->()' * 4900}-[]->(z) WHERE {any_of('z.x = 1', 17)} RETURN z",
}


def work_after(node):
    """The processor time that the node takes from now on until it rests."""
    before = last = processor_seconds(node)
    while True:
        time.sleep(0.3)
        now = processor_seconds(node)
        if now - last < 0.03:
            return now - before
        assert now - before < 10, "the node goes on working"
        last = now


@check
def no_script_outlives_its_caller():
    with Node() as node:
        node.client.ExecuteCypher(query="CREATE (:Entity {uuid: '00000000-0000-0000-0000-000000000001'})")
        execute = node.client.channel.unary_unary("/kelbrant.v1.QueryService/ExecuteCypher",
                                                  query_pb2.CypherRequest.SerializeToString)
        late = {}
        for name, script in ENDLESS.items():
            for patience in (0.5, 2):
                request = query_pb2.CypherRequest(query=script, params=struct(xs=list(range(300))))
                outcome = "OK"
                try:
                    execute(request, timeout=patience)
                except grpc.RpcError as error:
                    outcome = f"{error.code()} {error.details()[:100]}"
                took = work_after(node)
                print(f"{name}, {patience} s: {took:.2f} s more; {outcome}")
                if took > 1:
                    late[name] = took
        expect(late, {})


@check
def a_search_by_words_has_a_most_of_terms():
    with Node() as node:
        quoted = '"' + "-".join(f"word{i}" for i in range(300_000)) + '"'
        node.client.ExecuteCypher(
            query="CALL db.index.fulltext.queryNodes('episode_content', $text, {limit: 3})",
            params=struct(text=quoted))
        assert work_after(node) < 1


def written_by(node):
    return int(re.search(rb"^wchar: (\d+)", read(f"/proc/{node.process.pid}/io"), re.MULTILINE)[1])


@check
def texts_without_blanks():
    """Each is one word, and would be a key, of which the files of the index keep many twice."""
    with Node(KELBRANT_MEMORY_BUDGET_BYTES=str(256 * MIB)) as node:
        words = ["0" * 1000 + random.randbytes(150_000).hex() for _ in range(100)]
        for number, word in enumerate(words, 1):
            node.call("ExecuteCypher", query="CREATE (:Entity {uuid: $id, group_id: 'g', summary: $text})",
                      params=struct(id=id_of(number), text=word))
        eventually(lambda: is_at_rest(node))
        assert written_by(node) < 12 * sum(map(len, words)), f"{written_by(node)} bytes written"
        found = node.client.Search(group_ids=["g"], query=words[6], recipe=WORDS, limit=10).results
        expect([result.uuid for result in found], [id_of(7)])
