#!/usr/bin/python3 -B
"""A long day in a short time: uses a node for many things at once, and shows whether it stays healthy.

    make build && bench/soak.py [--minutes 20] [--memory MIB] [--faults]

Tenants add turns and documents, search, read their context and listen for news, while the stand-in
models answer, dreams run and packs come and go. Each tenant lives for a while and is then wiped, so
there is always about as much data. Prints, every ten seconds, what the node takes and how long its
answers take. The program fails if threads or descriptors keep growing, if memory or disk does not
level off (but for what wipes leave by design), or if a secret stands where people and scrapers read.

With --faults it is three nodes that are killed, paused and cut off from each other. Then the program
fails unless a single copy of all data would explain every answer (.ci/checks/histories.py).
"""

import argparse
import contextlib
import glob
import itertools
import json
import os
import random
import statistics
import subprocess
import sys
import tempfile
import threading
import time
import urllib.request
from collections import defaultdict

REPOSITORY = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
os.environ.setdefault("KELBRANT_BUILD", f"{REPOSITORY}/build/release")
sys.path += [f"{REPOSITORY}/.ci/checks", f"{REPOSITORY}/examples"]

import grpc  # noqa: E402

KEY = "sk-the-key-of-the-soak-test"
TENANTS = 12
LIFETIME = 90  # seconds, until a tenant is wiped
PEOPLE = ["Ada", "Bob", "Carl", "Dora", "Emil", "Fay", "Gus", "Hana", "Ivan", "Jane"]
# A fixed set, since what is learned from documents belongs to no tenant and is never wiped.
DOCUMENTS = [os.urandom(100_000) for _ in range(20)]
# Wipes keep these by design: which nodes edges once joined, document ids of the text index, replies
# to requests, and the log of operations. Snapshots of the shards contain them, too.
LEFT_BY_WIPES = ("cf-g_edge_incidence", "cf-d_docid", "cf-s_dedup", "mem-ops", "dod-raft/snapshots")
PLACES = ["Berlin", "Lisbon", "Oslo", "Rome", "Paris", "Quito", "Riga", "Seoul", "Tunis", "Vienna"]


def story():
    """Who lives where, as the stand-in models understand it."""
    return {"one_at_a_time": ["LIVES_IN"], "turns": [
        {"text": f"{person} moved to {place}.",
         "facts": [{"fact": f"{person} lives in {place}.", "edge": [person, "LIVES_IN", place]}]}
        for person in PEOPLE for place in PLACES]}


class Clock:
    """How long the calls took since the last look, by method."""

    def __init__(self):
        self.lock = threading.Lock()
        self.times = defaultdict(list)
        self.refused = defaultdict(int)

    @contextlib.contextmanager
    def measure(self, name):
        start = time.monotonic()
        try:
            yield
        except grpc.RpcError as error:
            with self.lock:
                self.refused[f"{name}: {error.code().name}: {error.details():.100}"] += 1
        else:
            with self.lock:
                self.times[name].append(time.monotonic() - start)

    def take(self):
        with self.lock:
            times, self.times = self.times, defaultdict(list)
        return times


def live(agent, group, clock, until):
    """One tenant's life. Nothing it does may fail."""
    retrievers = [{"kind": "BM25", "index": "node_name_and_summary"},
                  {"kind": "BM25", "index": "edge_name_and_fact"}, {"kind": "COSINE"}]
    agent.Put(delegations=agent.proofs)
    with clock.measure("Subscribe"):
        news = agent.Subscribe(group_id=group, context_text="Lisbon")
        next(news)
    for number in itertools.count():
        if time.monotonic() > until:
            break
        person, place = random.choice(PEOPLE), random.choice(PLACES)
        with clock.measure("AddEpisode"):
            agent.AddEpisode(group_id=group, session_id=f"s{number // 50}",
                             content=f"{person} moved to {place}.".encode())
        with clock.measure("Search"):
            agent.Search(group_ids=[group], query=f"Where does {person} live?", limit=10,
                         recipe={"retrievers": retrievers})
        if number % 5 == 0:
            with clock.measure("GetMemoryContext"):
                agent.GetMemoryContext(group_id=group, session_id=f"s{number // 50}",
                                       focus_query=person)
        if number % 50 == 0:
            with clock.measure("AddDocument"):
                agent.upload(random.choice(DOCUMENTS))
        time.sleep(0.02)
    news.cancel()


def share(node, clock, until):
    """Installs and removes packs."""
    from pack_install import signed_pack
    from pack_life import pinned
    while time.monotonic() < until:
        with clock.measure("a pack's life"):
            pack = node.install(signed_pack(node.agent, 300, 100)).pack_cid
            node.agent.MountPack(group_id="home", pack_cid=pack, operation_id=os.urandom(8).hex())
            time.sleep(5)
            node.agent.UnmountPack(group_id="home", pack_cid=pack, operation_id=os.urandom(8).hex())
            pinned(pack, node.client.channel).RemovePack(pack_cid=pack,
                                                         operation_id=os.urandom(8).hex())


def sizes_in(directory):
    """The size of all files, and without those that wipes keep."""
    total = left = 0
    for folder, _, names in os.walk(directory):
        for name in names:
            with contextlib.suppress(FileNotFoundError):
                size = os.stat(os.path.join(folder, name)).st_blocks * 512
                total += size
                left += size if any(part in folder for part in LEFT_BY_WIPES) else 0
    return total, total - left


def take_sample(node):
    """Threads, descriptors, MiB of memory, MiB on disk, and those without what wipes leave."""
    process = f"/proc/{node.process.pid}"
    with open(f"{process}/status") as status:
        fields = dict(line.split(":", 1) for line in status)
    return (int(fields["Threads"]), len(os.listdir(f"{process}/fd")),
            int(fields["VmRSS"].split()[0]) >> 10,
            *(size >> 20 for size in sizes_in(node.data_dir)))


def milliseconds(times, part):
    return sorted(times)[int(len(times) * part)] * 1000


def growth(samples, column):
    """How much more the last quarter takes than the one before it, by the median: logs and heaps grow
    until they are cut back, so a single sample says little."""
    quarter = len(samples) // 4 or 1
    usual = lambda some: statistics.median(sample[column] for sample in some)  # noqa: E731
    return usual(samples[-quarter:]) / usual(samples[-2 * quarter:-quarter]) - 1


def secrets_in(node, admin, console):
    """Where a key or a token stands that should not be there."""
    with urllib.request.urlopen(f"http://{console.address}/metrics") as page:
        metrics = page.read().decode()
    events = admin.GetLogs(limit=500)
    tokens = [proof["envelope"] for proof in node.agent.proofs]
    seeds = [open(path).read().strip() for path in ("keys/custodian.key", "agent/identity.key")]
    places = {"output": node.output(), "metrics": metrics, "debug log": str(events)}
    return [place for place, text in places.items()
            if any(secret in text for secret in (KEY, *seeds))
            or any(repr(token)[2:42] in text for token in tokens)]


def soak(minutes, memory):
    from authorization import granted
    from harness import FreePort, ModelServer, Node, configure_provider
    from pack_install import GatedNode

    from agent import Agent
    with open("story.json", "w") as file:
        json.dump(story(), file)
    budget = {"KELBRANT_MEMORY_BUDGET_BYTES": str(memory << 20)} if memory else {}
    with ModelServer("--story", "story.json") as models:
        # The models are connected before the gate closes.
        with Node(**budget) as node:
            configure_provider(node, models.url, "stand-in-chat", "stand-in-embed", key=KEY)
        console = FreePort()
        clock = Clock()
        with GatedNode(console=console, **budget) as node:
            commands = dict.fromkeys(["WipeNamespace", "GetLogs"], "/admin")
            admin = Agent(*granted("admin", "--command", "/admin"), node.client.channel, commands)
            end = time.monotonic() + minutes * 60

            def live_and_die(number):
                group = f"tenant-{number}"
                identity = granted(group, "--command", "/memory", "--group", group)
                time.sleep(random.uniform(0, LIFETIME / 3))
                while time.monotonic() < end:
                    agent = Agent(*identity, node.client.channel)
                    agent.commands = {**agent.commands, "Subscribe": "/memory/search"}
                    live(agent, group, clock, min(end, time.monotonic() + LIFETIME))
                    with clock.measure("WipeNamespace"):
                        admin.WipeNamespace(group_id=group, confirm=True)

            crashes = []
            threading.excepthook = lambda crash: (
                crashes.append(crash.exc_type), threading.__excepthook__(crash))
            threads = [threading.Thread(target=live_and_die, args=[number], daemon=True)
                       for number in range(TENANTS)]
            threads.append(threading.Thread(target=share, args=[node, clock, end], daemon=True))
            for thread in threads:
                thread.start()

            print("  time threads  files   memory     disk  of that data   calls/s   p50 and p99 in ms")
            samples = []
            start = time.monotonic()
            while time.monotonic() < end:
                time.sleep(10)
                models.forget()
                samples.append(take_sample(node))
                times = clock.take()
                print("%5.0fs %7d %6d %5d MiB %5d MiB %9d MiB %9.0f  " % (
                    time.monotonic() - start, *samples[-1], sum(map(len, times.values())) / 10),
                    ", ".join(f"{name} {milliseconds(taken, 0.5):.0f} {milliseconds(taken, 0.99):.0f}"
                              for name, taken in sorted(times.items())), flush=True)
            for thread in threads:
                thread.join(60)
            for refusal, count in clock.refused.items():
                print(f"refused {count} times: {refusal}")

            faults = [f"a secret stands in the {place}" for place in secrets_in(node, admin, console)]
            for column, name, limit in ((0, "threads", 0.05), (1, "descriptors", 0.1),
                                        (2, "memory", 0.1), (4, "data on the disk", 0.1)):
                grown = growth(samples, column)
                print(f"{name}: {grown:+.1%} in the last quarter")
                if grown > limit:
                    faults.append(f"{name}: grows on")
            assert "kelbrant" in node.output(), "the node has printed nothing"
            faults += ["calls have not ended"] if any(map(threading.Thread.is_alive, threads)) else []
            faults += ["calls were refused"] if clock.refused else []
            faults += ["threads of this script have crashed"] if crashes else []
            return faults


def main():
    parser = argparse.ArgumentParser(description=__doc__.split("\n", 1)[0])
    parser.add_argument("--minutes", type=float, default=20)
    parser.add_argument("--memory", type=int, help="the node's memory budget in MiB")
    parser.add_argument("--faults", action="store_true", help="see whether three nodes act as one")
    wanted = parser.parse_args()
    subprocess.run(["protoc", "--proto_path=proto", "--python_out=examples",
                    *glob.glob("proto/kelbrant/v1/*.proto", root_dir=REPOSITORY)],
                   cwd=REPOSITORY, check=True)
    if wanted.faults:
        from histories import WHERE_ALLOWED, one_copy_explains_what_clients_saw
        os.environ["KELBRANT_HISTORY_SECONDS"] = str(wanted.minutes * 60)
        checks = f"{REPOSITORY}/.ci/checks/run.py"
        command = [*WHERE_ALLOWED, sys.executable, "-B", checks, "--here",
                   one_copy_explains_what_clients_saw.__name__]
        os.execvp(command[0], command)
    directory = tempfile.mkdtemp(prefix="soak-", dir=os.environ["KELBRANT_BUILD"])
    os.chdir(directory)
    faults = soak(wanted.minutes, wanted.memory)
    sys.exit("\n".join(faults) or None)


main()
