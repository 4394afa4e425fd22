"""Runs each check in a process and a directory of its own, against its own port_echo."""

import contextlib
import os
import signal
import subprocess
import sys
import tempfile
import time

import grpc

PORT_ECHO = os.path.abspath(sys.argv[1])
SERVICE = "/kelbrant.v1.PortTest/"
TIME_LIMIT = 110
CHECKS = {}

# Runs the words after it in a network of its own, whose loopback carries 500 KB/s.
SLOW_LINK = ["unshare", "--map-root-user", "--net", "sh", "-ec", """
    PATH=$PATH:/usr/sbin
    ip link set lo mtu 1500 up
    tc qdisc add dev lo root tbf rate 4mbit burst 32k latency 400ms
    exec "$@"
    """, "sh"]


def check(function):
    CHECKS[function.__name__] = (function, [])
    return function


def check_on_slow_link(function):
    CHECKS[function.__name__] = (function, SLOW_LINK)
    return function


def expect(actual, expected):
    assert actual == expected, f"got {actual!r:.300}, expected {expected!r:.300}"


def run(*command, given=b""):
    done = subprocess.run(command, input=given, capture_output=True)
    assert done.returncode == 0, f"{command}: status {done.returncode}: {done.stderr}"
    return done.stdout


def read(path):
    with open(path, "rb") as file:
        return file.read()


def mint(name):
    """Writes NAME-ca.pem, NAME.key and NAME.pem, which holds a certificate and its CA."""
    new = "openssl req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256".split()
    run(*new, "-subj", f"/CN={name}-ca", "-keyout", "ca.key", "-out", f"{name}-ca.pem")
    leaf = run(*new, "-subj", f"/CN={name}", "-keyout", f"{name}.key", "-CA", f"{name}-ca.pem",
               "-CAkey", "ca.key", "-addext", "subjectAltName=IP:127.0.0.1")
    with open(f"{name}.pem", "wb") as chain:
        chain.write(leaf + read(f"{name}-ca.pem"))


@contextlib.contextmanager
def port_echo(*flags, tls=False):
    """The running program, with its `address` and the `url` of its test methods."""
    if tls:
        mint("node")
        flags += ("--cert", "node.pem", "--key", "node.key")
    with subprocess.Popen([PORT_ECHO, "127.0.0.1:0", *flags], stdout=subprocess.PIPE) as server:
        server.address = server.stdout.readline().split()[-1].decode()
        server.url = f"http{'s' if tls else ''}://{server.address}{SERVICE}"
        try:
            yield server
        finally:
            server.terminate()
    expect(server.returncode, 0)


def connect(server, *options):
    options += (("grpc.enable_http_proxy", 0),)
    if server.url.startswith("https"):
        trust = grpc.ssl_channel_credentials(read("node-ca.pem"))
        return grpc.secure_channel(server.address, trust, options)
    return grpc.insecure_channel(server.address, options)


def run_checks(names):
    deadline = time.monotonic() + TIME_LIMIT
    running = {}
    for name in names:
        prefix = CHECKS[name][1]
        trial = subprocess.run([*prefix, "true"], capture_output=True, text=True)
        if trial.returncode != 0:
            print(f"SKIPPED {name}: this machine cannot make a slow link: {trial.stderr.strip()}")
            continue
        command = [*prefix, sys.executable, "-B", sys.argv[0], PORT_ECHO, "--here", name]
        running[name] = subprocess.Popen(command, process_group=0)
    failed = False
    for name, process in running.items():
        try:
            process.wait(max(deadline - time.monotonic(), 0))
        except subprocess.TimeoutExpired:
            os.killpg(process.pid, signal.SIGKILL)
        print("ok     " if process.returncode == 0 else "FAILED ", name, flush=True)
        failed |= process.returncode != 0
    return failed


def main():
    if sys.argv[2:3] != ["--here"]:
        sys.exit(run_checks(sys.argv[2:] or CHECKS))
    with tempfile.TemporaryDirectory() as scratch, contextlib.chdir(scratch):
        CHECKS[sys.argv[3]][0]()
