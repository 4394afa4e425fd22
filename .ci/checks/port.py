"""The listening port as outside programs meet it: grpcio, curl, openssl and a slow link. What needs
neither those nor a minute is in edge_test."""

import contextlib
import functools
import itertools
import os
import re
import resource
import select
import socket
import subprocess
import threading
import time
from concurrent import futures

import grpc

from harness import BUILD, check, expect, mint, read, run
from kelbrant.v1 import effects_pb2

PORT_ECHO = f"{BUILD}/bench/port_echo"
SERVICE = "/kelbrant.v1.PortTest/"
MIB = 1 << 20
WEB_OK = bytes.fromhex("80 0000000F") + b"grpc-status:0\r\n"

# Runs the words after it in a network of its own, whose loopback carries 500 KB/s.
SLOW_LINK = ["unshare", "--map-root-user", "--net", "sh", "-ec", """
    PATH=$PATH:/usr/sbin
    ip link set lo mtu 1500 up
    tc qdisc add dev lo root tbf rate 4mbit burst 32k latency 400ms
    exec "$@"
    """, "sh"]
check_on_slow_link = functools.partial(check, prefix=SLOW_LINK)


@contextlib.contextmanager
def port_echo(*flags, tls=False, descriptors=None):
    """The running program, with its `address` and the `url` of its test methods."""
    limit = [f"--nofile={descriptors}"] if descriptors else []
    if tls:
        mint("node")
        flags += ("--cert", "node.pem", "--key", "node.key")
    with subprocess.Popen(["prlimit", *limit, PORT_ECHO, "127.0.0.1:0", *flags],
                          stdout=subprocess.PIPE) as server:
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


def framed(message):
    return b"\0" + len(message).to_bytes(4, "big") + message


def curl(*arguments, given=b""):
    return run("curl", "-sS", "--noproxy", "*", *arguments, given=given)


def post(server, method, message, *flags):
    return curl(*flags, "-H", "content-type: application/grpc-web+proto", "--data-binary", "@-",
                server.url + method, given=framed(message))


def refusal(call, *arguments):
    try:
        call(*arguments)
    except grpc.RpcError as error:
        return error
    raise AssertionError("the call succeeded")


def raw_connection(server):
    host, port = server.address.split(":")
    return socket.create_connection((host, int(port)))


def resident_bytes(server):
    return int(re.search(rb"VmRSS:\s*(\d+)", read(f"/proc/{server.pid}/status"))[1]) << 10


@contextlib.contextmanager
def growth_below(server, limit):
    """Runs the body, while a second client is served all the time."""
    with connect(server) as channel:
        echo = channel.unary_unary(SERVICE + "EchoPooled")
        echo(b"warm")
        before = largest = resident_bytes(server)
        ended = threading.Event()

        def watch():
            nonlocal largest
            while not ended.wait(0.02):
                largest = max(largest, resident_bytes(server))
                expect(echo(b"hi", timeout=30), b"hi")

        with futures.ThreadPoolExecutor(1) as pool:
            watching = pool.submit(watch)
            try:
                yield
            finally:
                ended.set()
            watching.result()
    print(f"grew by {(largest - before) // MIB} MiB")
    assert largest - before < limit, f"grew by {largest - before} bytes"


def await_open_handlers(channel, count):
    while channel.unary_unary(SERVICE + "Stats")(b"").split(b"\n")[0] != b"open %d" % count:
        time.sleep(0.05)


@check
def grpcio_uses_all_kinds_of_call():
    parts = [b"a", b"", os.urandom(3 * MIB)]
    for tls in False, True:
        with port_echo(tls=tls) as server, connect(server) as channel:
            echo = channel.unary_unary(SERVICE + "Echo")
            expect([echo(part) for part in parts], parts)
            expect(channel.stream_unary(SERVICE + "Count")(iter(parts)), b"%d" % (3 * MIB + 1))
            expect(list(channel.unary_stream(SERVICE + "Repeat")(b"3 2 1")), [b"zz"] * 3)
            expect(list(channel.stream_stream(SERVICE + "Chat")(iter(parts))), parts)
            expect(echo(b"small", compression=grpc.Compression.Gzip), b"small")
            gated = channel.stream_unary(SERVICE + "Gated")
            expect(gated(iter([]), metadata=[("ucan-invocation-bin", b"\xff\0")]), b"\xff\0")
            busy = refusal(channel.unary_unary(SERVICE + "Busy"), b"")
            expect(busy.code(), grpc.StatusCode.RESOURCE_EXHAUSTED)
            expect(dict(busy.trailing_metadata())["grpc-status-details-bin"].hex(), "1a0308fa01")


@check
def curl_speaks_grpc_web():
    large = os.urandom(3 * MIB)  # for which curl awaits "100 Continue"
    for tls in False, True:
        with port_echo(tls=tls) as server:
            for version in "--http1.1", "--http2", "--http2-prior-knowledge":
                flags = [version, "--expect100-timeout", "600"] + ["--cacert", "node-ca.pem"] * tls
                expect(post(server, "Echo", b"hi", *flags).hex(), "00000000026869" + WEB_OK.hex())
                expect(post(server, "Echo", large, *flags), framed(large) + WEB_OK)
                assert b"grpc-status-details-bin:GgMI+gE\r\n" in post(server, "Busy", b"", *flags)
                assert b"grpc-status:16\r\n" in post(server, "Gated", large, *flags)
                assert b"grpc-status:8\r\n" in post(server, "Echo", large * 2, *flags)


@check
def a_preflight_allows_everything_and_is_not_counted():
    with port_echo() as server:
        for version in "--http1.1", "--http2-prior-knowledge":
            head = curl(version, "-i", "-X", "OPTIONS", "-H", "Origin: https://a.example", "-H",
                        "Access-Control-Request-Method: POST", server.url + "Echo").decode()
            expect(head.split()[1], "200")
            expect(dict(re.findall(r"access-control-(\S+): (.*)\r", head)),
                   dict.fromkeys(["allow-origin", "allow-methods", "allow-headers",
                                  "expose-headers"], "*"))
        expect(post(server, "Stats", b""), framed(b"open 0") + WEB_OK)


@check
def cancelling_calls_leaves_a_neighbour_untouched():
    with port_echo() as server, connect(server) as channel:
        neighbour = channel.unary_stream(SERVICE + "Repeat")(b"2 1 600000")
        next(neighbour)
        for _ in range(4):
            calls = [channel.unary_stream(SERVICE + "Repeat")(b"2 1 600000") for _ in range(250)]
            for call in calls:
                call.cancel()
            for _ in range(500):
                channel.unary_unary(SERVICE + "EchoPooled").future(b"x").cancel()
        await_open_handlers(channel, 1)
        assert neighbour.is_active()


@check
def an_unread_call_costs_little_and_stalls_nobody():
    with port_echo() as server, connect(server) as channel:
        echo = channel.unary_unary(SERVICE + "Echo")
        echo(b"warm")
        before = resident_bytes(server)
        calls = [channel.stream_unary(SERVICE + "Wait").future(itertools.repeat(b"x" * size))
                 for size in (1, 1000, 4 * MIB)]
        for _ in range(30):
            time.sleep(0.1)
            expect(echo(b"hi", timeout=10), b"hi")
        growth = resident_bytes(server) - before
        assert growth < 8 * MIB, f"grew by {growth} bytes"
        assert not any(call.done() for call in calls)


@check_on_slow_link
def a_download_survives_a_slow_link():
    with port_echo() as server, connect(server) as channel:
        expect(list(channel.unary_stream(SERVICE + "Repeat")(b"12 1048576 0")), [b"z" * MIB] * 12)


@check_on_slow_link
def an_upload_survives_a_slow_link():
    with port_echo() as server, connect(server) as channel:
        count = channel.stream_unary(SERVICE + "Count")
        expect(count(iter([b"z" * 4 * MIB] * 3)), b"%d" % (12 * MIB))


@check
def an_idle_channel_stays_up():
    pings = (("grpc.keepalive_time_ms", 5000), ("grpc.keepalive_permit_without_calls", 1),
             ("grpc.http2.max_pings_without_data", 0))
    with port_echo() as server, connect(server, *pings) as channel:
        echo = channel.unary_unary(SERVICE + "Echo")
        echo(b"")
        states = []
        channel.subscribe(states.append)
        time.sleep(60)
        expect(echo(b"hi"), b"hi")
        expect(states, [grpc.ChannelConnectivity.READY])


@check
def a_client_that_slept_through_a_ping_is_served():
    # An idle connection must stay open: grpcio does not notice that it was closed between calls,
    # and some versions would then repeat the next call without its first message.
    with port_echo() as server, connect(server) as channel:
        channel.unary_unary(SERVICE + "Echo")(b"")
        time.sleep(9)
        expect(channel.stream_unary(SERVICE + "Count")(iter([b"abc", b"de", b"f"])), b"6")


@check
def accepted_sockets_are_kept_alive_by_tcp():
    with port_echo() as server, raw_connection(server) as peer:
        peer.sendall(b"OPTIONS / HTTP/1.1\r\n\r\n")
        peer.recv(4096)
        sockets = ("ss", "-tno", "src", server.address)
        while not (timer := re.search(rb"keepalive,(\w+)", run(*sockets))):
            time.sleep(0.1)
        assert re.fullmatch(rb"1[0-5]sec", timer[1]), timer[1]


@check
def a_saved_tls_session_is_harmless_and_the_chain_is_whole():
    request = (f"POST {SERVICE}Peer HTTP/1.1\r\ncontent-type: application/grpc-web\r\n"
               "connection: close\r\ncontent-length: 5\r\n\r\n").encode() + framed(b"")
    mint("client")
    for flags, answer, issuer in ((["--ask-client-cert"], b"2 unverified", b"node-ca"),
                                  (["--client-ca", "client-ca.pem"], b"2 verified", b"client-ca")):
        with port_echo(*flags, tls=True) as server:
            for version, session in itertools.product(("-tls1_2", "-tls1_3"),
                                                      ("-sess_out", "-sess_in")):
                said = run("openssl", "s_client", "-connect", server.address, version, "-ign_eof",
                           "-cert", "client.pem", "-key", "client.key", "-cert_chain",
                           "client-ca.pem", session, "session", given=request)
                assert answer in said and b"alert" not in said, said
                expect(re.search(rb"CA names\n((?:CN = .*\n)*)", said)[1], b"CN = %s\n" % issuer)


@check
def reflection_lists_a_service_that_is_not_served():
    with port_echo() as server, connect(server) as channel:
        for version in "v1", "v1alpha":
            path = f"/grpc.reflection.{version}.ServerReflection/ServerReflectionInfo"
            (listing,) = channel.stream_stream(path)(iter([b"\x3a\0"]))
            assert b"kelbrant.v1.MetaService" in listing
        unserved = channel.unary_unary("/kelbrant.v1.MetaService/GetRoutingTable")
        expect(refusal(unserved, b"").code(), grpc.StatusCode.UNIMPLEMENTED)


@check
def unread_answers_of_reflection_take_little_memory():
    def frame(kind, flags, stream, payload):
        return (len(payload).to_bytes(3, "big") + bytes([kind, flags]) + stream.to_bytes(4, "big")
                + payload)

    path = b"/grpc.reflection.v1.ServerReflection/ServerReflectionInfo"
    fields = ((b":method", b"POST"), (b":scheme", b"http"), (b":path", path), (b":authority", b"a"),
              (b"content-type", b"application/grpc"), (b"te", b"trailers"))
    head = b"".join(b"\0%c%s%c%s" % (len(name), name, len(value), value) for name, value in fields)
    file = b"kelbrant/v1/admin.proto"
    questions = framed(b"\x1a%c%s" % (len(file), file)) * 6
    attack = b"PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" + frame(4, 0, 0, b"") + b"".join(
        frame(1, 4, stream, head) + frame(0, 0, stream, questions) for stream in range(1, 2048, 2))

    with port_echo() as server, growth_below(server, 256 * MIB), contextlib.ExitStack() as crowd:
        for _ in range(5):
            peer = crowd.enter_context(raw_connection(server))
            hung_up = select.poll()
            hung_up.register(peer, select.POLLRDHUP)
            with contextlib.suppress(ConnectionError):
                peer.sendall(attack)
        hung_up.poll()  # it answers no ping


@check
def idle_connections_lock_nobody_out():
    _, most = resource.getrlimit(resource.RLIMIT_NOFILE)
    resource.setrlimit(resource.RLIMIT_NOFILE, (most, most))
    with port_echo(descriptors=1024) as server, contextlib.ExitStack() as crowd:
        for _ in range(1030):
            crowd.enter_context(raw_connection(server)).sendall(b"OPTIONS / HTTP/1.1\r\n\r\n")
        expect(post(server, "Echo", b"hi"), framed(b"hi") + WEB_OK)
        assert len(os.listdir(f"/proc/{server.pid}/fd")) < 700


@check
def stalled_uploads_take_little_memory():
    upload = (f"POST {SERVICE}Echo HTTP/1.1\r\ncontent-type: application/grpc-web\r\n"
              f"content-length: {4 * MIB + 5}\r\n\r\n").encode() + framed(bytes(4 * MIB))
    with port_echo() as server, growth_below(server, 1024 * MIB):
        with contextlib.ExitStack() as crowd:
            peers = [crowd.enter_context(raw_connection(server)) for _ in range(500)]
            unsent = {peer: memoryview(upload)[:-1] for peer in peers}
            while not select.select(peers, [], [], 0)[0]:  # until the port gives up on one
                for peer in select.select([], list(unsent), [], 0.1)[1]:
                    unsent[peer] = unsent[peer][peer.send(unsent[peer][:64 << 10]):]
                    if not unsent[peer]:
                        del unsent[peer]


@check
def requests_that_grow_when_decoded_take_little_memory():
    batch = effects_pb2.EffectsBatch()
    batch.effects.add().set_vector.values.extend([0.5] * MIB)
    floats = batch.SerializeToString()
    small_nodes = (b"\x22\x14\x0a\x12\x0a\x10" + bytes(16)) * (16 * MIB // 22)
    with port_echo() as server, connect(server) as channel:
        decode = channel.unary_unary(SERVICE + "Decode")
        decode_batch = channel.unary_unary("/kelbrant.v1.LargeTest/Decode")
        with growth_below(server, 384 * MIB):  # of which one caller may hold 256
            for call in [decode.future(b"\x52\0" * (2 * MIB)) for _ in range(11)]:
                expect(refusal(call.result).code(), grpc.StatusCode.RESOURCE_EXHAUSTED)
            error = refusal(decode_batch, b"\x22\2\x0a\0" * (4 * MIB))
            expect(error.code(), grpc.StatusCode.RESOURCE_EXHAUSTED)
        for request in small_nodes, floats:
            expect(decode_batch(request), b"%d" % len(request))


@check
def a_second_server_cannot_bind():
    with port_echo() as server:
        second = subprocess.run([PORT_ECHO, server.address], capture_output=True, text=True)
        expect((second.returncode, second.stderr),
               (1, f"failed to bind {server.address}: Address already in use\n"))


@check
def running_out_of_descriptors_does_not_end_serving():
    # The sanitizer's check of dynamic types needs a pipe, and reports an error if it gets none.
    if b"__ubsan_handle_dynamic_type" in read(PORT_ECHO):
        return print("SKIPPED running out of descriptors: this sanitizer needs them itself")
    with port_echo() as server:
        resource.prlimit(server.pid, resource.RLIMIT_NOFILE, (256, 256))
        crowd = [raw_connection(server) for _ in range(400)]
        while len(os.listdir(f"/proc/{server.pid}/fd")) < 256:
            time.sleep(0.05)
        for connection in crowd:
            connection.close()
        expect(post(server, "Echo", b"hi"), framed(b"hi") + WEB_OK)
