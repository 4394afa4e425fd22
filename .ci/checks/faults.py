"""Three nodes that are killed, frozen and cut off from each other while clients go on writing. What
was answered is there exactly once, what was not at most once, and reads miss nothing.

KELBRANT_TEST_SEED repeats the faults of an earlier run, though not their timing, and
KELBRANT_FAULT_TIMES sets how often each kind of them happens.
"""

import contextlib
import functools
import glob
import itertools
import os
import random
import re
import shutil
import signal
import subprocess
import threading
import time
import traceback
import uuid

import grpc
from kelbrant.v1 import pack_pb2, raft_pb2

from console import get
from harness import (BUILD, Client, Cluster, FreePort, Node, accepts, check, eventually, expect,
                     group_on, leader_named_by, mint, read, run, struct)

SHARDS = (1, 2, 3)
TIMES = int(os.environ.get("KELBRANT_FAULT_TIMES", 4))
PATIENCE = 200  # seconds, for a machine that has much else to do
PASSING = (grpc.StatusCode.UNAVAILABLE, grpc.StatusCode.DEADLINE_EXCEEDED)

# The uuids of graph nodes, one on each shard, that count the notes of their groups.
COUNTERS = {shard: str(uuid.UUID(int=shard)) for shard in SHARDS}

# Runs a command with a network namespace for each node. A bridge connects the nodes. Clients have a
# link of their own to each, so that they can reach a node that is partitioned from the others.
IN_A_NETWORK = """
    PATH=$PATH:/usr/sbin
    mount -t tmpfs none /run
    ip link set lo up
    ip addr add 10.1.0.1/32 dev lo
    ip link add bridge type bridge
    ip link set bridge up
    for id in 0 1 2; do
      ip netns add node-$id
      ip link add peers-$id type veth peer name peers netns node-$id
      ip link add client-$id type veth peer name client netns node-$id
      ip link set peers-$id master bridge up
      ip link set client-$id up
      ip route add 10.0.0.1$id dev client-$id src 10.1.0.1
      ip -n node-$id link set lo up
      ip -n node-$id link set peers up
      ip -n node-$id link set client up
      ip -n node-$id addr add 10.0.0.1$id/24 dev peers
      ip -n node-$id route add 10.1.0.1 dev client src 10.0.0.1$id
    done
    NODES_ARE_HOSTS=yes exec "$@"
    """
WHERE_ALLOWED = ["sh", "-c", """
    network="unshare --map-root-user --net --mount sh -ec"
    if refusal=$($network "$0" sh true 2>&1); then exec $network "$0" sh "$@"; fi
    echo "note: no leader will be cut off, as this machine allows no networks:" $refusal
    exec "$@"
    """, IN_A_NETWORK]


class Host:
    """The port of a node with a network of its own."""

    def __init__(self, id):
        self.address = f"10.0.0.1{id}:50051"
        self.within = ["nsenter", f"--net=/run/netns/node-{id}"]


class Impatient(grpc.UnaryUnaryClientInterceptor):
    """Gives every call a timeout, so that no caller waits for a frozen node."""

    def intercept_unary_unary(self, proceed, details, request):
        # Calls that fail at once read nothing. If all did, no connection would ever be completed.
        waits = random.random() < 0.1
        return proceed(details._replace(timeout=4, wait_for_ready=waits), request)


def connect(node):
    options = [("grpc.enable_http_proxy", 0), ("grpc.initial_reconnect_backoff_ms", 100),
               ("grpc.min_reconnect_backoff_ms", 1000), ("grpc.max_reconnect_backoff_ms", 500)]
    return Client(grpc.intercept_channel(grpc.insecure_channel(node.address, options),
                                         Impatient()))


class Caller:
    """Calls the node that serves a group, as far as it knows."""

    def __init__(self, cluster):
        self.nodes = [connect(node) for node in cluster.nodes]
        self.leader = 0

    def call(self, method, **fields):
        """The reply, or nothing if nobody can say whether the call was served."""
        while True:
            asked = self.leader
            try:
                reply = getattr(self.nodes[asked], method)(**fields)
                self.leader = asked
                return reply
            except grpc.RpcError as error:
                refusal = leader_named_by(error)
                knows = refusal and refusal.leader_addr
                self.leader = refusal.leader_node if knows else random.randrange(len(self.nodes))
                assert refusal or error.code() in PASSING, error
            time.sleep(0.05)
            if not refusal:
                return None


class Agents(Caller):
    """The clients of one group. They never stop, and remember what they were answered."""

    def __init__(self, cluster, shard, seed):
        super().__init__(cluster)
        self.group = group_on(shard, len(SHARDS))
        self.counter = COUNTERS[shard]
        neighbour = shard % len(SHARDS) + 1
        self.neighbour = {"group": group_on(neighbour, len(SHARDS)), "hub": COUNTERS[neighbour]}
        self.notes = {}  # what was tried: the number that was answered, or 0
        self.deletions = {}  # what was tried: whether it was answered
        self.sessions = []  # the same for the turns of each
        self.failure = None
        self.is_over = False
        tasks = [self.take_note, self.take_note, self.delete_edge, self.talk, self.read]
        self.answers = [0] * len(tasks)
        self.threads = [threading.Thread(target=self.work, daemon=True, args=(
            task, number, random.Random(f"{seed} {shard} {number}")))
            for number, task in enumerate(tasks)]
        for thread in self.threads:
            thread.start()

    def work(self, task, number, chance):
        try:
            while not self.is_over:
                self.answers[number] += task(chance)
                time.sleep(chance.uniform(0, 0.05))
        except Exception:
            self.failure = traceback.format_exc()

    def stop(self):
        self.is_over = True
        for thread in self.threads:
            thread.join()
        assert not self.failure, self.failure

    def script(self, script, request_id=b"", **params):
        return {"query": script, "request_id": request_id, "consistency": "LINEARIZABLE",
                "params": struct(group_id=self.group, **params)}

    def cypher(self, *script, **params):
        return self.call("ExecuteCypher", **self.script(*script, **params))

    def rows(self, script, **params):
        """The answer, however long it takes."""
        reply = eventually(lambda: self.cypher(script, **params), PATIENCE)
        return [tuple(getattr(value, value.WhichOneof("kind")) for value in row.values)
                for row in reply.rows]

    # The operations of the clients. Each returns whether the node has answered.

    def take_note(self, chance):
        """Notes are numbered, and each has an edge to another shard."""
        note = str(uuid.UUID(int=chance.getrandbits(128)))
        request_id = chance.randbytes(16)
        self.notes[note] = 0
        while True:
            reply = self.cypher(
                "MATCH (counter {uuid: $counter}) SET counter.notes = counter.notes + 1 "
                "CREATE (:Note {uuid: $note, group_id: $group_id, number: counter.notes})"
                "-[:LEADS_TO {uuid: $edge}]->(:Hub {uuid: $hub, group_id: $group}) "
                "RETURN counter.notes",
                request_id, counter=self.counter, note=note, edge=edge_of(note), **self.neighbour)
            if reply:
                self.notes[note] = reply.rows[0].values[0].int_value
            # Some clients give up, and others retry with the same request id.
            if reply or chance.random() < 0.3:
                return bool(reply)

    def delete_edge(self, chance):
        note = chance.choice([None, *self.notes])
        if not self.notes.get(note) or chance.random() < 0.8:
            return True
        self.deletions[note] = False
        self.deletions[note] = bool(self.cypher("MATCH ()-[edge {uuid: $edge}]->() DELETE edge",
                                                edge=edge_of(note)))
        return self.deletions[note]

    def talk(self, chance):
        if not self.sessions or len(self.sessions[-1]) == 60:  # no more can be read
            self.sessions.append({})
        turn = chance.randbytes(100)
        self.sessions[-1][turn] = False
        self.sessions[-1][turn] = bool(self.call(
            "AddEpisode", group_id=self.group, session_id=str(len(self.sessions)), content=turn))
        return self.sessions[-1][turn]

    def read(self, chance):
        # Sometimes asks a node that may have led before: it must not answer with stale data.
        asked = chance.randrange(len(self.nodes)) if chance.random() < 0.3 else self.leader
        answered = max(self.notes.copy().values(), default=0)
        try:
            reply = self.nodes[asked].ExecuteCypher(**self.script(
                "MATCH (counter {uuid: $counter}) RETURN counter.notes", counter=self.counter))
        except grpc.RpcError:
            return False
        seen = reply.rows[0].values[0].int_value
        assert seen >= answered, f"a read shows {seen} notes after number {answered} was answered"
        return True

    # What must hold in the end.

    def verify(self):
        notes = self.rows("MATCH (note:Note) WHERE note.group_id = $group_id "
                          "RETURN note.number, note.uuid")
        expect(sorted(number for number, _ in notes), list(range(1, len(notes) + 1)))
        expect(self.rows("MATCH (counter {uuid: $counter}) RETURN counter.notes",
                         counter=self.counter), [(len(notes),)])
        stored = {note for _, note in notes}
        expect_kept(stored, self.notes)
        # Confirmed notes must be there, also if only a retry was answered, perhaps by a new leader.
        answered = {(number, note) for note, number in self.notes.items() if number}
        expect(answered - set(notes), set())

        edges = self.edges(stored)
        expect_kept(stored - edges, self.deletions)
        for number, tried in enumerate(self.sessions, 1):
            reply = eventually(lambda: self.call("GetSessionBuffer", group_id=self.group,
                                                 session_id=str(number)), PATIENCE)
            turns = sorted((item.seq, item.message.content) for item in reply.items)
            expect([seq for seq, _ in turns], list(range(len(turns))))
            contents = [content for _, content in turns]
            expect(len(set(contents)), len(contents))
            expect_kept(set(contents), tried)
        return edges

    def edges(self, notes):
        """The notes among these whose edges are found here."""
        found = {edge for edge, in self.rows(
            "UNWIND $edges AS id MATCH ()-[edge {uuid: id}]->() RETURN edge.uuid",
            edges=[edge_of(note) for note in notes])}
        return {note for note in notes if edge_of(note) in found}


def expect_kept(stored, tried):
    expect({thing for thing, answered in tried.items() if answered} - stored, set())
    expect(stored - tried.keys(), set())


def edge_of(note):
    return str(uuid.uuid5(uuid.UUID(note), "edge"))


class Faults:
    """What happens to the cluster. Each fault ends when its nodes are up again."""

    def __init__(self, cluster, agents, chance):
        self.cluster = cluster
        self.agents = agents
        self.chance = chance

    def all_are_answered(self, other_than=None):
        """Waits until every agent has been answered since, and by another node than this."""
        before = [agents.answers.copy() for agents in self.agents]

        def have_been():
            for agents, counts in zip(self.agents, before):
                assert not agents.failure, agents.failure
                if agents.leader == other_than or any(
                        now < count + 3 for now, count in zip(agents.answers, counts)):
                    return False
            return True
        eventually(have_been, PATIENCE)

    def a_leader(self):
        return self.chance.choice(self.agents).leader

    def restart(self, *nodes):
        for node in nodes:
            node.launch()
        if self.chance.random() < 0.3:  # and once more while it starts
            time.sleep(self.chance.uniform(0, 1))
            nodes[0].kill()
            nodes[0].launch()
        for node in nodes:
            node.wait()

    def kill_a_leader(self):
        leader = self.a_leader()
        self.cluster.nodes[leader].kill()
        self.all_are_answered(other_than=leader)
        self.restart(self.cluster.nodes[leader])

    def kill_a_follower(self):
        leader = self.a_leader()
        follower = self.cluster.nodes[leader - 1]
        follower.kill()
        self.all_are_answered()
        self.restart(follower)

    def kill_all(self):
        for node in self.cluster.nodes:
            node.kill()
        self.restart(*self.cluster.nodes)

    def freeze_a_leader(self):
        leader = self.a_leader()
        process = self.cluster.nodes[leader].process
        process.send_signal(signal.SIGSTOP)
        self.all_are_answered(other_than=leader)
        process.send_signal(signal.SIGCONT)

    def cut_off_a_leader(self):
        leader = self.a_leader()
        run("ip", "link", "set", f"peers-{leader}", "nomaster")
        self.all_are_answered(other_than=leader)
        run("ip", "link", "set", f"peers-{leader}", "master", "bridge")

    def return_after_a_compaction(self):
        """Brings a node back after the others have compacted the part of the log that it lacks."""
        agents = self.chance.choice(self.agents)
        shard = self.agents.index(agents) + 1
        lost = self.cluster.nodes[agents.leader - 1]

        def images(node):
            return set(glob.glob(f"{node.data_dir}/dod-raft/snapshots/{shard}-*"))

        before = {node: images(node) for node in self.cluster.nodes}
        lost.kill()
        while not all(images(node) - before[node] for node in self.cluster.running()):
            agents.cypher("MERGE (bulk:Bulk {uuid: $uuid, group_id: $group_id}) "
                          "SET bulk.text = $text", uuid=str(uuid.UUID(int=99)),
                          text=self.chance.randbytes(5).hex() * 100_000)
        self.restart(lost)
        eventually(lambda: images(lost) - before[lost], PATIENCE)


def expect_equal_replicas(nodes, shards=SHARDS):
    """Leaves the nodes stopped."""
    starts = dict.fromkeys(nodes, 0)  # of their output

    def applied(node):
        """How far the node says, every few seconds, that it has come with each shard."""
        said = dict(re.findall(r"raft group (\d+) node \d+ HEARTBEAT: .* applied=(\d+)",
                               node.output()[starts[node]:]))
        return [said.get(str(shard)) for shard in shards]

    def are_at_rest():
        first, *others = map(applied, nodes)
        return None not in first and all(other == first for other in others)

    def are_equal(shard):
        stores = [f"{node.data_dir}/data-{shard}" for node in nodes]
        compared = subprocess.run([f"{BUILD}/bin/compare_replicas", str(shard), *stores],
                                  capture_output=True, text=True)
        assert compared.returncode in (0, 2), compared.stdout + compared.stderr
        return compared.returncode == 0

    while True:
        eventually(are_at_rest, PATIENCE)
        for node in nodes:
            node.kill()
        if all(map(are_equal, shards)):
            return
        # One of them was killed before it had applied the same as the others.
        for node in nodes:
            starts[node] = len(node.output())
            node.launch()


def draw_seed():
    seed = int(os.environ.get("KELBRANT_TEST_SEED") or random.randrange(2**32))
    print(f"note: repeat these faults with KELBRANT_TEST_SEED={seed}", flush=True)
    return seed


@functools.partial(check, prefix=WHERE_ALLOWED)
def three_nodes_keep_their_word():
    seed = draw_seed()
    chance = random.Random(seed)
    hosts = [Host(id) for id in range(3)] if "NODES_ARE_HOSTS" in os.environ else None
    with Cluster(3, ports=hosts) as cluster:
        for shard, counter in COUNTERS.items():
            cluster.call("ExecuteCypher",
                         query="CREATE (:Hub {uuid: $uuid, group_id: $group_id, notes: 0})",
                         params=struct(uuid=counter, group_id=group_on(shard, len(SHARDS))))
        groups = [Agents(cluster, shard, seed) for shard in SHARDS]
        faults = Faults(cluster, groups, chance)
        kinds = [faults.kill_a_leader, faults.kill_a_follower, faults.kill_all,
                 faults.freeze_a_leader]
        if hosts:
            kinds.append(faults.cut_off_a_leader)
        plan = [*kinds * TIMES, faults.return_after_a_compaction]
        chance.shuffle(plan)
        faults.all_are_answered()
        for fault in plan:
            fault()
            faults.all_are_answered()

        for group in groups:
            group.stop()
        edges = [group.verify() for group in groups]
        for group, kept, neighbour in zip(groups, edges, groups[1:] + groups[:1]):
            # Their other ends may take a moment longer.
            eventually(lambda: neighbour.edges(group.notes) == kept, PATIENCE)
        expect_equal_replicas(cluster.nodes)


def newest_log(node):
    logs = glob.glob(f"{node.data_dir}/dod-raft/unified-wal-*.log")
    return max((path for path in logs if any(read(path))),
               key=lambda path: int(re.findall(r"\d+", path)[-1]))


def cut(path, end):
    os.truncate(path, end - 5)


def flip_bit(path, place):
    with open(path, "r+b") as file:
        file.seek(place)
        byte, = file.read(1)
        file.seek(place)
        file.write(bytes([byte ^ 1]))


def flip(path, end):
    flip_bit(path, end - 5)


def lose(path, end):
    """The whole log of the node."""
    shutil.rmtree(os.path.dirname(path))


def damage_log(node, how):
    """Damages what the node wrote to its log last."""
    path = newest_log(node)
    how(path, len(read(path).rstrip(b"\0")))


@check
def no_damaged_log_loses_a_confirmed_turn():
    with Cluster(3, "--owner-shards", "1") as cluster:
        turns = []

        def add(count):
            for _ in range(count):
                turns.append(str(len(turns)).encode())
                cluster.call("AddEpisode", group_id="g", session_id="s", content=turns[-1])

        def expect_all():
            reply = cluster.call("GetSessionBuffer", repeatable=True, group_id="g",
                                 session_id="s")
            expect([item.message.content for item in reversed(reply.items)], turns)

        def says(node, text):
            said = len(node.output())
            return lambda: text in node.output()[said:]

        cluster.call("AddEpisode", repeatable=True, group_id="g", session_id="other",
                     content=b"The cluster works.")
        for lagging, damaged, how in (0, 1, cut), (1, 2, flip), (2, 0, lose):
            lagging, damaged = cluster.nodes[lagging], cluster.nodes[damaged]
            intact, = {*cluster.nodes} - {lagging, damaged}
            lagging.kill()
            add(10)
            for node in damaged, intact:
                node.kill()
            damage_log(damaged, how)
            if how is flip:
                os.remove(f"{damaged.data_dir}/node-id")  # which makes no new node of it
            # These two are a majority, but only the third is sure to have all turns.
            waits = [says(node, f"before node {cluster.nodes.index(intact)} is up")
                     for node in (lagging, damaged)]
            doubts = says(damaged, "entries and votes")
            for node in lagging, damaged:
                node.launch()
            eventually(lambda: any(wait() for wait in waits))
            assert doubts()
            intact.launch()
            for node in cluster.nodes:
                node.wait()
            expect_all()

        # Damage everywhere heals by itself, too, even if a node comes back with an empty disk.
        expect_equal_replicas(cluster.nodes, shards=(1,))
        lost, *others = cluster.nodes
        shutil.rmtree(lost.data_dir)
        for node in others:
            damage_log(node, flip)
        for node in cluster.nodes:
            node.launch()
        for node in cluster.nodes:
            node.wait()
        expect_all()
        add(1)
        expect(len(turns), 31)
        expect_equal_replicas(cluster.nodes, shards=(1,))


# --- Disks that lie or fail ---

SMALL = {"KELBRANT_MEMORY_BUDGET_BYTES": str(256 << 20)}  # so that a few megabytes fill a table
FAILING_SYNCS = """
    #define _GNU_SOURCE
    #include <errno.h>
    #include <sys/syscall.h>
    #include <unistd.h>
    static int do_sync(long call, int file) {
      if (access("syncs-fail", F_OK) != 0) return syscall(call, file);
      errno = EIO;
      return -1;
    }
    int fsync(int file) { return do_sync(SYS_fsync, file); }
    int fdatasync(int file) { return do_sync(SYS_fdatasync, file); }
    """
# Whoever waits until a time of day does so for as long as on a machine whose clock is set.
CLOCK_THAT_IS_SET = """
    #define _GNU_SOURCE
    #include <dlfcn.h>
    #include <errno.h>
    #include <linux/futex.h>
    #include <sys/syscall.h>
    #include <sys/time.h>
    #include <time.h>
    int access(const char*, int);
    static long (*call)(long, ...);
    int clock_gettime(clockid_t clock, struct timespec* time) {
      if (!call) call = dlsym(RTLD_NEXT, "syscall");
      const int outcome = call(SYS_clock_gettime, clock, time);
      if (clock == CLOCK_REALTIME && access("set-back", 0) == 0) time->tv_sec -= 3600;
      return outcome;
    }
    int gettimeofday(struct timeval* time, void* zone) {
      struct timespec now;
      clock_gettime(CLOCK_REALTIME, &now);
      *time = (struct timeval){now.tv_sec, now.tv_nsec / 1000};
      return 0;
    }
    static int has_come(const struct timespec* until) {
      struct timespec now;
      clock_gettime(CLOCK_REALTIME, &now);
      return now.tv_sec > until->tv_sec ||
             (now.tv_sec == until->tv_sec && now.tv_nsec >= until->tv_nsec);
    }
    long syscall(long number, long a, long b, long c, struct timespec* until, long e, long f) {
      if (!call) call = dlsym(RTLD_NEXT, "syscall");
      if (number != SYS_futex || !(b & FUTEX_CLOCK_REALTIME) || !until) {
        return call(number, a, b, c, until, e, f);
      }
      const struct timespec nap = {0, 10000000};
      while (!has_come(until)) {
        const long outcome = call(SYS_futex, a, FUTEX_WAIT_PRIVATE, c, &nap);
        if (outcome == 0 || errno != ETIMEDOUT) return outcome;
      }
      errno = ETIMEDOUT;
      return -1;
    }
    """


def preload(source):
    """The environment of a node in which these functions take the place of the system's."""
    run("cc", "-shared", "-fPIC", "-xc", "-", "-o", "preload.so", given=source.encode())
    return {"LD_PRELOAD": os.path.abspath("preload.so")}


class Turns:
    """Large turns of one group, each in a session of its own."""

    def __init__(self, call, group="g"):
        self.call = call
        self.group = group
        self.kept = {}

    def add(self, count=1):
        for _ in range(count):
            session = str(len(self.kept))
            text = os.urandom(200_000).hex().encode()
            self.call("AddEpisode", repeatable=True, group_id=self.group, session_id=session,
                      content=text, enrich_mode="ENRICH_MODE_DISABLED")
            self.kept[session] = text

    def fill_tables(self, store):
        """Until a log has been replaced by tables."""
        logs = glob.glob(f"{store}/unified-wal-*.log")
        while all(map(os.path.exists, logs)):
            assert len(self.kept) < 1000, f"{store} has no new tables"
            self.add()

    def read(self, session):
        reply = self.call("GetSessionBuffer", repeatable=True, group_id=self.group,
                          session_id=session)
        return reply.items[0].message.content

    def expect_all(self):
        for session, text in self.kept.items():
            assert self.read(session) == text, session

    def expect_some_lost(self):
        """Reading them is an error. The node may end meanwhile, and then answers nothing more."""
        statuses = set()
        for session, text in self.kept.items():
            try:
                assert self.read(session) == text, session
            except grpc.RpcError as error:
                statuses.add(error.code())
        expect(statuses - {grpc.StatusCode.UNAVAILABLE}, {grpc.StatusCode.INTERNAL})


def damage(pattern):
    """Changes a bit in the middle of each of these files."""
    paths = glob.glob(pattern)
    assert paths, pattern
    for path in paths:
        flip_bit(path, os.path.getsize(path) // 2)


def expect_end(node):
    """It ends by itself, and a supervisor would start it again."""
    expect(node.process.wait(60), 1)
    node.start()


@check
def a_lone_node_makes_a_damaged_store_anew():
    with Node(console=FreePort(), **SMALL) as node:
        turns = Turns(node.call)
        turns.fill_tables("data/data-1")
        damage("data/data-1/cf-session_buffer/*.vlog")
        turns.expect_some_lost()
        expect_end(node)
        eventually(lambda: "data/data-1 is whole again" in node.output())
        turns.expect_all()
        (line,) = re.findall(r".* is damaged: .*", node.output())
        assert "data/data-1/cf-session_buffer/" in line, line
        assert b"\nkelbrant_stores_made_anew_total 1\n" in get(node, "/metrics")[2]

        # What the start itself meets. A store that does not open may have had more than the log.
        for store, file, outcome in (("data-1", "cf-enrichment/*.klog", "data/data-1 is whole again"),
                                     ("data-1", "MANIFEST", "data/data-1.kept-1 is damaged"),
                                     ("meta", "MANIFEST", "data/meta.kept-1 is damaged")):
            turns.fill_tables("data/data-1")
            node.kill()
            said = len(node.output())
            damage(f"data/{store}/{file}")
            node.start()
            eventually(lambda: outcome in node.output()[said:])
            turns.expect_all()

        # Its log is kept, as there may have been more in it than in the stores.
        for _ in range(2):
            node.kill()
            damage("data/dod-raft/MANIFEST")
            expect(node.launch().process.wait(60), 1)
            assert "bring-up failed: opening the raft group in data/dod-raft: " in node.output()
            # Not while a store is still being filled from it.
            os.mkdir("data/data-1.damaged")
            expect(node.launch().process.wait(60), 1)
            assert "data-1 was not made anew from it yet" in node.output()
            os.rmdir("data/data-1.damaged")
            node.start()
            turns.expect_all()
            shutil.rmtree("data/dod-raft.damaged")


@check
def a_table_in_the_place_of_another_loses_nothing():
    """As after a mixed-up restore."""
    with Node(**SMALL) as node:
        turns = Turns(node.call)
        tables = []
        while len(tables) < 2:
            turns.fill_tables("data/data-1")
            tables = sorted(glob.glob("data/data-1/cf-session_buffer/*.klog"))
        node.kill()
        shutil.copy(tables[0], tables[1])
        node.start()
        turns.expect_some_lost()
        expect_end(node)
        eventually(lambda: "data/data-1 is whole again" in node.output())
        assert f"{os.path.basename(tables[1])} is damaged" in node.output()
        turns.expect_all()


@check
def a_bare_node_goes_on_without_its_damaged_log():
    """Once the operator has moved that aside, as docs/operations.md tells."""
    with Node("--minimal") as node:
        turns = Turns(node.call)
        turns.add(3)
        node.kill()
        damage("data/raft/MANIFEST")
        expect(node.launch().process.wait(60), 1)
        os.rename("data/raft", "raft-aside")
        node.start()
        turns.add()
        turns.expect_all()


@check
def a_first_start_that_was_cut_short_is_no_loss():
    files = "node-id", "dod-raft/MANIFEST", "meta/MANIFEST", "data-1/MANIFEST"
    for number, file in enumerate(files):
        node = Node(data_dir=f"new-{number}").launch()
        while not os.path.exists(f"{node.data_dir}/{file}"):
            assert node.is_running(), node.output()
        node.kill()
        with node:
            turns = Turns(node.call)
            turns.add()
            turns.expect_all()


@check
def a_damaged_store_is_kept_if_nothing_can_replace_it():
    with Node(**SMALL) as node:
        turns = Turns(node.call)
        turns.fill_tables("data/data-1")

        # Without its log, the node has no copy but the store, so it makes an image.
        node.kill()
        os.rename("data/dod-raft", "aside")
        node.start()
        (image,) = eventually(lambda: glob.glob("data/dod-raft/snapshots/1-*[0-9]"))
        turns.expect_all()
        turns.add()
        damage("data/data-1/cf-session_buffer/*.vlog")
        turns.expect_some_lost()
        expect_end(node)
        eventually(lambda: "data/data-1 is whole again" in node.output())
        turns.expect_all()

        damage("data/data-1/cf-session_buffer/*.vlog")
        damage(image)
        turns.expect_some_lost()
        expect_end(node)
        assert "cannot be made anew" in node.output()

        # Each start reads these.
        node.kill()
        damage("data/data-1/cf-enrichment/*.klog")
        node.start()
        for _ in range(2):
            said = node.output().count("HEARTBEAT")
            turns.expect_some_lost()
            eventually(lambda: node.output().count("HEARTBEAT") > said)
        assert node.is_running()


@check
def a_lone_node_keeps_a_store_that_may_be_its_last_copy():
    """The store cannot say how far it had come, and the log has lost its end."""
    def cut_within_a_write(log, _):
        os.truncate(log, os.path.getsize(log) - 1000)

    def cut_between_writes(log, size):
        os.truncate(log, size)

    for cut in cut_within_a_write, cut_between_writes:
        with Node(data_dir=cut.__name__) as node:
            turns = Turns(node.call)
            turns.add(2)
            (log,) = glob.glob(f"{node.data_dir}/dod-raft/unified-wal-*.log")
            size = os.path.getsize(log)
            turns.add()
            node.kill()
            cut(log, size)
            damage(f"{node.data_dir}/data-1/MANIFEST")
            for _ in range(2):  # what was decided holds for later starts
                node.start()
                node.kill()
            node.start()
            store = f"{node.data_dir}/data-1"
            eventually(lambda: f"{store}.kept-1 is damaged, and may have what" in node.output())
            assert not os.path.exists(f"{store}.damaged")
            turns.read("0")

            # Nothing is missing from it.
            node.kill()
            shutil.rmtree(store)
            os.rename(f"{store}.kept-1", store)
            damage(f"{store}/MANIFEST")  # which undoes it
            node.start()
            turns.expect_all()


@check
def a_node_alone_throws_nothing_away():
    """Two of its files are damaged at once. Either it has all turns again, or both are still there,
    with what only they may have."""
    chance = random.Random(draw_seed())
    for number in range(6):
        with Node(data_dir=f"alone-{number}", **SMALL) as node:
            turns = Turns(node.call)
            turns.fill_tables(f"{node.data_dir}/data-1")
            node.kill()
            damaged = []
            for store in chance.sample(["dod-raft", "meta", "data-1"], 2):
                tables = sorted(glob.glob(f"{node.data_dir}/{store}/cf-*/*.[kv]log"))
                path = chance.choice([f"{node.data_dir}/{store}/MANIFEST", *tables])
                flip_bit(path, chance.randrange(os.path.getsize(path)))
                damaged.append((path, read(path)))

            def has_all():
                """A node that meets damage may end, and heal at its next start."""
                try:
                    node.start()
                    turns.expect_all()
                    return True
                except (AssertionError, IndexError, grpc.RpcError, SystemExit):
                    time.sleep(3)
                    return False
                finally:
                    node.kill()

            whole = any(has_all() for _ in range(4))
            print(f"{[path for path, _ in damaged]}: {'healed' if whole else 'kept'}")
            if not whole:
                left = {read(file) for file in glob.glob(f"{node.data_dir}/**", recursive=True)
                        if os.path.isfile(file)}
                expect([path for path, content in damaged if content not in left], [])


@check
def a_bad_block_of_a_leader_costs_a_cluster_nothing():
    with Cluster(3, "--owner-shards", "1", **SMALL) as cluster:
        turns = Turns(cluster.call)
        turns.fill_tables("node-0/data-1")
        leader = next(node for node in cluster.nodes if accepts(
            node.client.GetSessionBuffer, group_id="g", session_id="0"))
        eventually(lambda: glob.glob(f"{leader.data_dir}/data-1/cf-session_buffer/*.vlog"))
        damage(f"{leader.data_dir}/data-1/cf-session_buffer/*.vlog")
        eventually(lambda: accepts(turns.expect_all))  # from another leader, as this one ends
        expect_end(leader)
        turns.add()
        eventually(lambda: "data-1 is whole again" in leader.output())
        turns.expect_all()


@check
def a_bad_block_of_a_log_costs_a_cluster_nothing():
    with Cluster(3, "--owner-shards", "1", **SMALL) as cluster:
        turns = Turns(cluster.call)
        turns.add()
        leader = next(node for node in cluster.nodes if accepts(
            node.client.GetSessionBuffer, group_id="g", session_id="0"))
        lagging = next(node for node in cluster.nodes if node != leader)
        lagging.kill()
        turns.fill_tables(f"{leader.data_dir}/dod-raft")
        damage(f"{leader.data_dir}/dod-raft/cf-rr_log/*.vlog")
        turns.add(20)  # or the leader would still know by heart what the other lacks
        lagging.start()
        expect_end(leader)
        turns.add()
        turns.expect_all()
        expect_equal_replicas(cluster.nodes, shards=(1,))


def members():
    """How many members the first node knows of each group."""
    return [line.count("=") for line in read("node-0/members").decode().splitlines()]


@check
def a_node_knows_whether_it_is_alone():
    with Cluster(1, "--owner-shards", "1") as cluster:
        eventually(lambda: members() == [1, 1])
        cluster.join()
        eventually(lambda: members() == [2, 2], PATIENCE)
        cluster.call("LeaveCluster", repeatable=True, node_id=1)
        eventually(lambda: members() == [1, 1], PATIENCE)


def expect_no_second_cluster(node):
    """It ends without having confirmed anything, and says what to start it with."""
    said = len(node.output())
    client = connect(node.launch())

    def has_ended():
        assert not accepts(client.AddEpisode, group_id="g", session_id="lost", content=b"hello")
        return not node.is_running()
    eventually(has_ended)
    expect(node.process.returncode, 1)
    assert "add --node-id 0 and all members in --peers" in node.output()[said:]


@check
def a_member_without_its_disk_founds_no_second_cluster():
    """It starts with its command from when it was alone."""
    with Cluster(1, "--owner-shards", "2") as cluster:
        turns = Turns(cluster.call)
        turns.add()
        for size in 2, 3:
            cluster.join()
            eventually(lambda: members() == [size] * 3, PATIENCE)
        first = cluster.nodes[0]
        for without_others in first.flags, ():
            turns.add()
            first.kill()
            shutil.rmtree(first.data_dir)
            first.flags = without_others
            for _ in range(2):
                expect_no_second_cluster(first)
            first.flags = cluster.node(0).flags
            first.start()
            eventually(lambda: members() == [3] * 3, PATIENCE)
        turns.add()
        turns.expect_all()
        expect_equal_replicas(cluster.nodes, shards=(1, 2))


@check
def certificates_do_not_keep_a_member_from_learning_that():
    mint("node")
    tls = ("--tls", "manual", "--tls-ca", "node-ca.pem", "--tls-cert", "node.pem", "--tls-key", "node.key")
    with Cluster(2, "--owner-shards", "1", *tls) as cluster:
        first, other = cluster.nodes
        eventually(lambda: re.search(" applied=[1-9]", other.output()))
        first.kill()
        shutil.rmtree(first.data_dir)
        first.flags = tls
        expect_no_second_cluster(first)


@check
def a_member_takes_everything_from_the_others():
    """Whatever of its own is damaged, also if no store of it tells that it has others."""
    with Cluster(3, "--owner-shards", "1", **SMALL) as cluster:
        turns = Turns(cluster.call)
        turns.fill_tables("node-0/data-1")
        chance = random.Random(draw_seed())
        for node in cluster.nodes:
            stores = chance.sample(["dod-raft", "meta", "data-1"], 2)
            for damaged in stores, ["dod-raft", "meta", "data-1"]:
                print(f"{node.data_dir} goes on without {damaged}")
                turns.add()
                node.kill()
                for store in damaged:
                    damage(f"{node.data_dir}/{store}/MANIFEST")
                node.launch()
                if "dod-raft" in damaged:
                    expect(node.process.wait(60), 1)  # the next start makes it anew
                    node.launch()
                node.wait()
                turns.add()
                eventually(lambda: not glob.glob(f"{node.data_dir}/data-1.damaged"), PATIENCE)
        turns.expect_all()
        expect_equal_replicas(cluster.nodes, shards=(1,))


@check
def a_node_without_a_leader_names_none():
    with Cluster(3, "--owner-shards", "1") as cluster:
        cluster.call("AddEpisode", repeatable=True, group_id="g", session_id="s", content=b"hello")
        last, *others = cluster.nodes
        for node in others:
            node.kill()

        def refusal():
            try:
                last.client.AddEpisode(group_id="g", session_id="s", content=b"anybody?")
            except grpc.RpcError as error:
                return error.details()
        eventually(lambda: refusal() == "not leader for the queried shard; no leader is known")


@check
def a_failed_sync_ends_the_node_once_syncs_succeed():
    with Node(**preload(FAILING_SYNCS)) as node:
        turns = Turns(node.call)
        turns.add()
        open("syncs-fail", "w").close()
        eventually(lambda: not accepts(node.client.AddEpisode, group_id="g", session_id="lost",
                                       content=b"?"))
        os.remove("syncs-fail")
        expect_end(node)
        turns.add()
        turns.expect_all()


@check
def a_node_without_its_directory_ends():
    with Node() as node:
        turns = Turns(node.call)
        turns.add()
        os.rename("data", "aside")
        expect(node.process.wait(60), 1)
        os.rename("aside", "data")
        node.start()
        turns.expect_all()


@check
def nodes_whose_clock_is_set_back_call_others_again():
    with Cluster(3, **preload(CLOCK_THAT_IS_SET)) as cluster:
        turns = Turns(cluster.call)
        turns.add()
        first, second, _ = cluster.nodes
        first.kill()
        turns.add()  # by now, the others wait before they try to reach it again
        open("set-back", "w").close()
        first.start()
        second.kill()
        turns.add()
        turns.expect_all()


@check
def forged_rows_end_no_node():
    """Without TLS or a custodian, whoever reaches a node can pass for its peer."""
    binding = dict(pack_cid=b"no cid", pack_scope_id=7)
    pack = dict(binding, state=pack_pb2.PACK_STATE_STAGING, content_shard=1)
    reservation = {"reserve_pack_install": {"installed_pack": pack, "scope_binding": binding}}
    with Cluster(2, "--owner-shards", "1") as cluster:
        add = functools.partial(cluster.call, "AddEpisode", repeatable=True, group_id="g", content=b"x")
        add(session_id="s")
        session = cluster.call("CreateSession", repeatable=True, group_id="g", session_id="forged")
        turn = dict(session_uuid=session.session_uuid, seq=2**64 - 1, message={"content": b"x"})

        def forge(group, **command):
            """What the group's leader answers."""
            request = raft_pb2.ClientWriteReq(group=group, cmd=command).SerializeToString()
            for node in itertools.cycle(cluster.nodes):
                write = node.client.channel.unary_unary("/kelbrant.v1.RaftService/ClientWrite")
                with contextlib.suppress(grpc.RpcError):
                    return raft_pb2.ClientWriteReply.FromString(write(request)).reply

        forge(0, meta={"upsert_shard": {"shard": {"shard_id": 0}}})
        forge(0, meta=reservation)
        forge(1, effects={"shard_id": 1, "effects": [{"append_session_message": turn}]})
        assert not accepts(add, session_id="forged")
        for node in cluster.nodes:
            node.kill()
            node.start()
        # Once there are leaders, a node looks after the pack, and notes that it has failed.
        eventually(lambda: forge(0, meta=reservation).meta.HasField("pack_conflict"))
        add(session_id="s")
        assert all(node.is_running() for node in cluster.nodes)
