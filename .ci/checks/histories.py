"""Linearizability: clients note when each call began and ended, and its answer, while nodes are
killed, paused and cut off from each other, and wait for their disks. Afterwards a single copy of each
record must explain it all: every call took effect at one moment between its begin and its end.

KELBRANT_HISTORY_SECONDS sets for how long. `bench/soak.py --faults` runs this, too.
"""

import functools
import math
import os
import random
import signal
import threading
import time
import traceback
import uuid

import grpc

from faults import PATIENCE, SHARDS, WHERE_ALLOWED, Caller, Host
from harness import Cluster, check, eventually, expect, group_on, run, struct

SECONDS = float(os.environ.get("KELBRANT_HISTORY_SECONDS", 120))
ITEM = 8  # characters
FULL = 60  # additions; no more turns of a session can be read

# A library for LD_PRELOAD: syncs of the disk hang as long as a certain file exists.
STALLING_DISK = b"""
    #include <stdlib.h>
    #include <sys/syscall.h>
    #include <unistd.h>
    static int sync_file(long call, int file) {
      while (access(getenv("DISK_STALLS_WHILE"), F_OK) == 0) usleep(1000);
      return syscall(call, file);
    }
    int fsync(int file) { return sync_file(SYS_fsync, file); }
    int fdatasync(int file) { return sync_file(SYS_fdatasync, file); }
    """


class Record:
    """Something that only grows, so that the length of what is seen of it tells when it was seen."""

    def __init__(self, caller, group):
        self.caller = caller
        self.group = group
        self.calls = []  # begin, end, the item that was added, the items that were shown

    def add(self, chance):
        item = f"{chance.getrandbits(4 * ITEM):0{ITEM}x}"
        begin = time.monotonic()
        answered = self.append(item, chance)
        self.calls.append((begin, time.monotonic() if answered else math.inf, item, None))
        return answered

    def look(self, chance):
        """Reads from any node. One that led before must not answer with stale data."""
        asked = chance.choice([self.caller.leader, chance.randrange(len(self.caller.nodes))])
        begin = time.monotonic()
        try:
            shown = self.read(self.caller.nodes[asked], chance)
        except grpc.RpcError:
            return False
        self.calls.append((begin, time.monotonic(), None, shown))
        return True

    def is_full(self):
        return sum(item is not None for _, _, item, _ in self.calls) >= FULL

    def verify(self):
        """All that was seen is the beginning of what is there in the end. So each call has its place in
        one order, and it only remains that no call comes before one that had ended when it began."""
        final = self.final()
        places = {item: place for place, item in enumerate(final, 1)}
        expect(len(places), len(final))  # nothing was added twice
        expect(places.keys() - {item for _, _, item, _ in self.calls}, set())
        placed = []
        for begin, end, item, shown in self.calls:
            if shown is not None:
                assert final[:len(shown)] == shown, f"{shown} was read, and there is {final}"
                placed.append((begin, end, len(shown), False))
            elif item in places:
                placed.append((begin, end, places[item], True))
            else:
                assert end == math.inf, f"the answered {item} is missing in {final}"

        ended = sorted((end, place) for _, end, place, _ in placed)
        past = newest = 0
        for begin, end, place, is_addition in sorted(placed):
            while past < len(ended) and ended[past][0] < begin:
                newest = max(newest, ended[past][1])
                past += 1
            assert place >= newest + is_addition, (
                f"{self.name()}: a call from {begin:.3f} to {end:.3f} has the place {place}, and one "
                f"that had ended before had {newest}")
        return len(self.calls)


class Text(Record):
    """A property that grows by Cypher scripts."""

    def __init__(self, caller, group):
        super().__init__(caller, group)
        self.uuid = str(uuid.uuid4())
        eventually(lambda: caller.call("ExecuteCypher", **self.script(
            "CREATE (:Record {uuid: $uuid, group_id: $group_id, log: ''})", "create")), PATIENCE)

    def name(self):
        return f"record {self.uuid} of {self.group}"

    def script(self, script, request="", **params):
        return {"query": script, "request_id": (self.uuid + request).encode() if request else b"",
                "params": struct(uuid=self.uuid, group_id=self.group, **params)}

    def append(self, item, chance):
        """Some clients give up, and others retry with the same request id."""
        request = self.script("MATCH (r {uuid: $uuid}) SET r.log = r.log + $item",
                              item, item=item)
        while not (reply := self.caller.call("ExecuteCypher", **request)):
            if chance.random() < 0.3:
                break
        return bool(reply)

    def read(self, node, chance, consistency=None):
        clause = "MATCH"
        if not consistency:
            consistency = chance.choice(["LINEARIZABLE", "LEADER"])
            # A MERGE that finds its node writes nothing, and must read as consistently as a MATCH.
            clause = chance.choice(["MATCH", "MATCH", "MERGE"])
        reply = node.ExecuteCypher(**self.script(clause + " (r {uuid: $uuid}) RETURN r.log"),
                                   consistency=consistency)
        log = reply.rows[0].values[0].string_value
        return [log[start:start + ITEM] for start in range(0, len(log), ITEM)]

    def final(self):
        def read():
            try:
                return [self.read(self.caller.nodes[self.caller.leader], None, "LINEARIZABLE")]
            except grpc.RpcError:
                self.caller.leader = random.randrange(len(self.caller.nodes))
        return eventually(read, PATIENCE)[0]


class Session(Record):
    """The turns of a conversation."""

    def __init__(self, caller, group):
        super().__init__(caller, group)
        self.id = str(uuid.uuid4())

    def name(self):
        return f"session {self.id} of {self.group}"

    def append(self, item, chance):
        return bool(self.caller.call("AddEpisode", group_id=self.group, session_id=self.id,
                                     content=item.encode(), enrich_mode="ENRICH_MODE_DISABLED"))

    def items(self, reply):
        turns = sorted((item.seq, item.message.content.decode()) for item in reply.items)
        expect([seq for seq, _ in turns], list(range(len(turns))))
        return [content for _, content in turns]

    def read(self, node, chance):
        return self.items(node.GetSessionBuffer(group_id=self.group, session_id=self.id))

    def final(self):
        return self.items(eventually(lambda: self.caller.call(
            "GetSessionBuffer", group_id=self.group, session_id=self.id), PATIENCE))


class Storm:
    """Threads that go on until it is over. A failure of one ends them all."""

    def __init__(self):
        self.end = time.monotonic() + SECONDS
        self.failure = None
        self.threads = []

    def go_on(self, step, *args):
        def run_steps():
            try:
                while time.monotonic() < self.end:
                    step(*args)
            except Exception:
                self.failure = traceback.format_exc()
                self.end = 0
        self.threads.append(threading.Thread(target=run_steps, daemon=True))
        self.threads[-1].start()

    def wait(self):
        for thread in self.threads:
            thread.join()
        assert not self.failure, self.failure


class Clients:
    """Several on one shard, who share one record of each kind at a time."""

    def __init__(self, cluster, shard, storm, seed):
        self.caller = Caller(cluster)
        self.group = group_on(shard, len(SHARDS))
        self.records = []
        for kind in (Text, Session):
            current = [self.start(kind)]
            for number in range(8):
                chance = random.Random(f"{seed} {shard} {kind} {number}")
                storm.go_on(self.work, current, number, chance)

    def start(self, kind):
        self.records.append(kind(self.caller, self.group))
        return self.records[-1]

    def work(self, current, number, chance):
        record = current[0]
        if number > 1:
            record.look(chance)
        elif not record.is_full():
            record.add(chance)
        elif number == 0:
            current[0] = self.start(type(record))
        time.sleep(chance.uniform(0, 0.05))


def trouble(node, id, hosts, chance):
    """Faults of one node, independent of those of the others, so at times no majority is left."""
    time.sleep(chance.uniform(0, 8))
    length = chance.choice([0.3, 1, 3]) * chance.uniform(0.7, 1.3)
    kind = chance.choice(["kill", "pause", "stall", *["cut off", "mute"] * bool(hosts)])
    if kind == "kill":
        node.kill()
        time.sleep(length)
        node.start()
    elif kind == "pause":
        node.process.send_signal(signal.SIGSTOP)
        time.sleep(length)
        node.process.send_signal(signal.SIGCONT)
    elif kind == "stall":
        open(node.environment["DISK_STALLS_WHILE"], "w").close()
        time.sleep(length)
        os.remove(node.environment["DISK_STALLS_WHILE"])
    elif kind == "cut off":
        run("ip", "link", "set", f"peers-{id}", "nomaster")
        time.sleep(length)
        run("ip", "link", "set", f"peers-{id}", "master", "bridge")
    else:  # it hears the others, and they do not hear it
        for other in {0, 1, 2} - {id}:
            run("ip", "-n", f"node-{id}", "route", "add", "blackhole", f"10.0.0.1{other}")
        time.sleep(length)
        for other in {0, 1, 2} - {id}:
            run("ip", "-n", f"node-{id}", "route", "del", "blackhole", f"10.0.0.1{other}")


@functools.partial(check, prefix=WHERE_ALLOWED)
def one_copy_explains_what_clients_saw():
    seed = int(os.environ.get("KELBRANT_TEST_SEED") or random.randrange(2**32))
    print(f"note: repeat these faults with KELBRANT_TEST_SEED={seed}", flush=True)
    hosts = [Host(id) for id in range(3)] if "NODES_ARE_HOSTS" in os.environ else None
    run("cc", "-shared", "-fPIC", "-xc", "-", "-o", "disk.so", given=STALLING_DISK)
    cluster = Cluster(3, ports=hosts, LD_PRELOAD=os.path.abspath("disk.so"))
    for id, node in enumerate(cluster.nodes):
        node.environment["DISK_STALLS_WHILE"] = os.path.abspath(f"stalls-{id}")
    with cluster:
        storm = Storm()
        shards = [Clients(cluster, shard, storm, seed) for shard in SHARDS]
        for id, node in enumerate(cluster.nodes):
            storm.go_on(trouble, node, id, hosts, random.Random(f"{seed} {id}"))
        storm.wait()
        calls = sum(record.verify() for clients in shards for record in clients.records)
        print(f"note: {calls} calls on {sum(len(clients.records) for clients in shards)} records")
        assert calls > 10 * SECONDS, "too little was answered to say anything"
