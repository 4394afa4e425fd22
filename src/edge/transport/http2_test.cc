#include "edge/transport/http2.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <latch>
#include <list>
#include <thread>
#include <vector>

#include "base/testing/test.h"
#include "base/threads/computing_turn.h"
#include "edge/testing/raw_http2.h"
#include "edge/testing/test_port.h"

namespace kelbrant::edge {
namespace {

using namespace std::chrono_literals;
using testing::StartsWith;

// Sends as much as the server lets it; returns how much that was.
size_t push(RawHttp2& client, uint32_t stream, ByteView body) {
  do {
    body = client.offer(stream, body);
  } while (client.sync() && !body.empty() && client[stream].window > 0);
  return client[stream].sent;
}

TEST(Http2, AnswersMalformedBodies) {
  const TestPort port;
  const HeaderMap gzip = {{"grpc-encoding", "gzip"}};
  const struct {
    std::string_view method;
    Bytes body;
    HeaderMap headers;
    std::string status;
    Bytes reply;
  } cases[] = {{"Echo", framed("a"), gzip, "0", framed("a")},
               {"Echo", framed("a", 1), gzip, "12 "},
               {"Echo", framed("a", 1), {}, "13 "},
               {"Echo", framed("a", 1), {{"grpc-encoding", "identity"}}, "13 "},
               {"Echo", framed("a", 0x80), {}, "13 "},
               {"Echo", "", {}, "13 Missing request message."},
               {"Echo", framed("a") + framed("b"), {}, "13 "},
               {"Echo", framed("abc").substr(0, 7), {}, "13 "},
               {"Count", framed("a") + Bytes(2, '\0'), {}, "13 "},
               {"Chat",
                framed("a") + hex_bytes("00 ffffffff"),
                {},
                "8 Received message larger than max (4294967295 vs. 4194304)",
                framed("a")},
               {"Echo", framed("a"), {{"a", Bytes(16'000, 'x')}}, "0", framed("a")},
               {"Echo", framed("a"), {{"a", Bytes(16'384, 'x')}}, "8 "},
               {"Echo?a=b", framed("a"), {{"grpc-timeout", "soon"}}, "0", framed("a")},
               {"Echo", framed("a"), {{"grpc-timeout", "0n"}}, "4 "},
               {"Wait", "", {{"grpc-timeout", "20m"}}, "4 "}};
  RawHttp2 client(port.address());
  for (const auto& [method, body, headers, status, reply] : cases) {
    RawHttp2::Stream call = client.call(method, body, headers);
    EXPECT_THAT(call.status(), StartsWith(status)) << method << testing::PrintToString(body);
    EXPECT_EQ(call.body, reply);
    EXPECT_EQ(call.fields["grpc-accept-encoding"], "identity");
    EXPECT_FALSE(call.fields.contains("access-control-allow-origin"));
  }
  EXPECT_TRUE(eventually([&] { return port.open_handlers() == 0; }));
}

// One byte can stand for a header that came before, so a block may be far longer than it was sent.
TEST(Http2, ClosesOnHeadersThatAreMuchTooLarge) {
  const TestPort port;
  // No value may have the second character. Such a header is ignored, but counts.
  for (const char content : {'x', '\x01'}) {
    RawHttp2 client(port.address());
    HeaderMap headers;
    for (const char* name : {"a", "b", "c", "d"}) headers[name] = Bytes(15'000, content);
    EXPECT_EQ(client.call("Echo", framed(""), headers).status(),
              "8 Request headers larger than max (16384)");
    headers["e"] = headers["a"];
    client.open("Echo", headers);
    EXPECT_FALSE(client.sync());
  }
}

TEST(Http2, CarriesGrpcWebWithTheStatusInTheBody) {
  const TestPort port;
  RawHttp2::Stream call =
      RawHttp2(port.address())
          .call("Echo", framed("hi"), {{"content-type", "application/grpc-web"}});
  EXPECT_EQ(call.body, hex_bytes("00 00000002 6869 80 0000000F") + "grpc-status:0\r\n");
  EXPECT_EQ(call.fields["access-control-expose-headers"], "*");
  EXPECT_EQ(call.status(), "(none)");
}

TEST(Http2, TakesItsPrefaceByteByByte) {
  const TestPort port;
  RawSocket client(port.address());
  for (const char byte : kHttp2Preface) {
    client.send({&byte, 1});
    std::this_thread::sleep_for(1ms);
  }
  EXPECT_EQ(client.read(9).at(3), static_cast<char>(FrameType::kSettings));
}

TEST(Http2, UnreadCallsHoldOneWindowEachAndStallNobody) {
  const TestPort port;
  RawHttp2 client(port.address());
  const Bytes large = framed(Bytes(4 << 20, 'x'));
  Bytes many;
  while (many.size() < 1 << 20) many += framed("small");
  // Together more than the window of the connection.
  for (int i = 0; i < 300; ++i) {
    ASSERT_EQ(push(client, client.open("Wait"), i % 2 == 0 ? large : many), 65535);
  }
  for (int i = 0; i < 300; ++i) client.offer(client.open("Echo"), large.substr(0, 100));
  EXPECT_TRUE(client.call("Echo", large).body == large);
}

TEST(Http2, LendsRoomToLargeMessagesInTurn) {
  const TestPort port({.memory = std::make_shared<Ledger>(128 << 20)});
  RawHttp2 client(port.address());
  const Bytes large = framed(Bytes(4 << 20, 'x'));
  std::vector<uint32_t> calls;
  size_t unread = 0;
  for (int i = 0; i < 40; ++i) {
    calls.push_back(client.open("Fail"));
    unread += push(client, calls.back(), ByteView(large).substr(0, large.size() - 1));
  }
  EXPECT_LT(unread, 32 << 20);
  for (const uint32_t call : calls) {
    client.send_all(call, ByteView(large).substr(client[call].sent));
    EXPECT_THAT(client.await_end(call).status(), StartsWith("3 expected a number"));
  }
}

TEST(Http2, APortFullOfLargeRequestsStillTakesThoseThatTheyWaitFor) {
  Routes routes;
  const std::pair<std::string, Traffic> kinds[] = {{"/Call", Traffic::kCalls},
                                                   {"/Forwarded", Traffic::kForwarded},
                                                   {"/Replication", Traffic::kReplication}};
  for (const auto& [path, traffic] : kinds) {
    routes.add_raw(path, CallKind::kUnary, {.traffic = traffic, .max_request_bytes = 1 << 30},
                   [](RawCall& call) { return call.write(""); });
  }
  const TestPort port({}, std::move(routes));
  const Bytes start_of_huge = hex_bytes("00 20000000") + Bytes(100'000, 'x');
  const Bytes large = framed(Bytes(100'000, 'x'));
  std::list<RawHttp2> hogs;
  for (const auto& [path, traffic] : kinds) {
    EXPECT_EQ(RawHttp2(port.address()).call(path, large, {{"grpc-timeout", "20S"}}).status(), "0");
    size_t taken = 0;
    do {
      RawHttp2& hog = hogs.emplace_back(port.address());
      taken = push(hog, hog.open(path), start_of_huge);
    } while (taken == start_of_huge.size());
    EXPECT_EQ(taken, 65535);
  }
}

TEST(Http2, AHugeMessageOfAnotherNodeNeitherWaitsForOthersNorHoldsThemUp) {
  Routes routes;
  routes.add_raw("/Deliver", CallKind::kUnary,
                 {.traffic = Traffic::kReplication, .max_request_bytes = 1 << 30},
                 [](RawCall& call) { return call.write(""); });
  const TestPort port({}, std::move(routes));
  const Bytes start_of_large = hex_bytes("00 00100000") + Bytes(100'000, 'x');
  const Bytes start_of_huge = hex_bytes("00 10000000") + Bytes(100'000, 'x');
  std::list<RawHttp2> nodes;
  for (const Bytes& start : {start_of_large, start_of_huge, start_of_large}) {
    RawHttp2& node = nodes.emplace_back(port.address());
    EXPECT_EQ(push(node, node.open("/Deliver"), start), start.size());
  }
}

TEST(Http2, AnIdleStreamKeepsNoLargeRequestWaiting) {
  const TestPort port;
  RawHttp2 client(port.address());
  const Bytes large = framed(Bytes(2 << 20, 'x'));
  const uint32_t chat = client.open("Chat");
  for (size_t round = 1; round <= 3; ++round) {
    for (ByteView rest = large; client[chat].body.size() < round * large.size();) {
      rest = client.offer(chat, rest);
      ASSERT_TRUE(client.read_frame());
    }
    const uint32_t echo = client.open("Echo");
    ASSERT_EQ(push(client, echo, large), large.size());
    client.send_all(echo, "");
    EXPECT_EQ(client.await_end(echo).status(), "0");
  }
}

TEST(Http2, TakesNoMoreLargeRequestsFromACallerThatReadsNoReplies) {
  const TestPort port({.memory = std::make_shared<Ledger>(128 << 20)});
  RawHttp2 client(port.address(), 0);
  const Bytes large = framed(Bytes(4 << 20, 'x'));
  uint32_t call = 0;
  for (int taken = 0; push(client, call = client.open("Echo"), large) == large.size(); ++taken) {
    ASSERT_LT(taken, 17);
    client.send_all(call, "");
  }
  client.socket().send(reset_frame(1) + reset_frame(3));
  EXPECT_EQ(push(client, call, ByteView(large).substr(client[call].sent)), large.size());
}

TEST(Http2, AResetCallCountsUntilItsHandlerHasEnded) {
  std::atomic<int> started = 0;
  std::latch go(1);
  Routes routes;
  routes.add_raw("/Stubborn", CallKind::kClientStream, {}, [&](RawCall& call) {
    ++started;
    ComputingTurn::pass_on();
    go.wait();
    return call.write("");
  });
  const TestPort port({}, std::move(routes));
  RawHttp2 client(port.address());
  for (int i = 0; i < 1024; ++i) client.open("/Stubborn");
  EXPECT_TRUE(eventually([&] { return started == 1024; }));
  for (int i = 0; i < 1024; ++i) client.socket().send(reset_frame(2 * i + 1));
  const uint32_t next = client.open("/Stubborn");
  EXPECT_EQ(RawHttp2(port.address()).call("EchoPooled", framed("")).status(), "0");
  EXPECT_EQ(client.call("EchoPooled", framed(""), {{"grpc-timeout", "200m"}}).status(),
            "4 Deadline Exceeded");
  EXPECT_EQ(started, 1024);
  go.count_down();
  EXPECT_EQ(client.await_end(next).status(), "0");
}

TEST(Http2, BearsManyResetsAndPingsButClosesOnAFloodOfResets) {
  const TestPort port;
  RawHttp2 client(port.address());
  client.socket().send(reset_frame(1001));
  for (int i = 0; i < 9000; ++i) {
    client.socket().send(reset_frame(client.open("Echo")));
  }
  Bytes pings;
  for (int i = 0; i < 3000; ++i) pings += http2_frame(FrameType::kPing, 0, 0, "12345678");
  client.socket().send(pings);
  EXPECT_EQ(client.call("Echo", framed("")).status(), "0");

  Bytes flood;
  for (int i = 0; i < 50'000; ++i) flood += reset_frame(1);
  client.socket().send(flood);
  EXPECT_FALSE(client.sync() && client.sync());
}

TEST(Http2, ABrokenOrEndedConnectionCancelsItsCalls) {
  const TestPort port;
  for (const bool broken : {true, false}) {
    RawHttp2 client(port.address());
    client.open("Wait");
    ASSERT_TRUE(eventually([&] { return port.open_handlers() == 1; }));
    if (broken) client.socket().send(http2_frame(FrameType::kData, 0, 0, "x"));
    if (!broken) client.socket().end_output();
    client.socket().read_to_end();
    EXPECT_TRUE(eventually([&] { return port.open_handlers() == 0; }));
  }
}

TEST(Http2, ResetsAnAnsweredCallWhoseRequestNeverEnds) {
  const TestPort port({}, {}, {.opening = 1s, .ping_interval = 1h});
  RawHttp2 client(port.address());
  const uint32_t call = client.open("Nothing");
  EXPECT_EQ(client.await_end(call).status(), "12");
  for (auto type = client.read_frame(); type != FrameType::kReset; type = client.read_frame()) {
    ASSERT_TRUE(type);
  }
  EXPECT_EQ(client.call("Echo", framed("")).status(), "0");
}

TEST(Http2, EndsACallWhoseMessageStallsButNotAStreamThatPauses) {
  const TestPort port({}, {}, {.opening = 1s, .ping_interval = 1h});
  RawHttp2 client(port.address());
  const Bytes hi = framed("hi");
  const uint32_t pausing = client.open("Chat");
  client.offer(pausing, hi);
  std::vector<uint32_t> stalled;
  for (const char* method : {"Echo", "Chat", "Count"}) {
    stalled.push_back(client.open(method));
    client.offer(stalled.back(), ByteView(hi).substr(0, 6));
  }
  stalled.push_back(client.open("Upload"));  // which may not pause
  client.offer(stalled.back(), hi);
  for (const uint32_t call : stalled) {
    EXPECT_EQ(client.await_end(call).status(), "4 The request message has stalled.");
  }
  client.send_all(pausing, hi);
  EXPECT_EQ(client.await_end(pausing).status(), "0");
  EXPECT_EQ(client[pausing].body, hi + hi);
}

TEST(Http2, AMessageMayWaitBehindOthersOfItsConnection) {
  const TestPort port({}, {}, {.opening = 1s, .ping_interval = 1h});
  RawHttp2 client(port.address());
  const Bytes hi = framed("hi");
  const uint32_t behind = client.open("Echo");
  client.offer(behind, ByteView(hi).substr(0, 6));
  const Bytes large = framed(Bytes(1 << 20, 'x'));
  for (int i = 0; i < 15; ++i) {
    EXPECT_EQ(client.call("Echo", large).status(), "0");
    std::this_thread::sleep_for(100ms);
  }
  client.send_all(behind, ByteView(hi).substr(6));
  EXPECT_EQ(client.await_end(behind).status(), "0");
}

TEST(Http2, EndsADownloadThatNobodyReadsButNotAnyStream) {
  const TestPort port({}, {}, {.opening = 1s, .ping_interval = 1h});
  RawHttp2 client(port.address(), 10'000);
  const Bytes much = framed("100 10000 0");
  for (const char* method : {"Repeat", "Download"}) client.send_all(client.open(method), much);
  EXPECT_TRUE(eventually([&] { return port.open_handlers() == 2; }));
  EXPECT_TRUE(eventually([&] { return port.open_handlers() == 1; }));
}

TEST(Http2, ClosesWhenAPingIsNotAnsweredDuringACall) {
  constexpr auto kAnswer = 200ms;
  const TestPort port({}, {}, {.ping_interval = 50ms, .ping_answer = kAnswer});
  // A missing answer does no harm without a call, and the next call has the whole time.
  for (const auto pause : {kAnswer * 3 / 4, kAnswer * 7 / 4}) {
    RawHttp2 client(port.address());
    while (client.read_frame() != FrameType::kPing) {
    }
    std::this_thread::sleep_for(pause);
    const auto start = std::chrono::steady_clock::now();
    client.open("Wait");
    std::vector<FrameType> frames;
    while (const auto type = client.read_frame()) frames.push_back(*type);
    EXPECT_EQ(std::ranges::count(frames, FrameType::kPing), 0);
    EXPECT_EQ(frames.back(), FrameType::kGoAway);
    EXPECT_GE(std::chrono::steady_clock::now() - start, kAnswer);
  }
}

// Whoever is named in the call pays for it.
struct PayerGate final : Gate {
  bool guards(std::string_view) const override { return true; }
  Result<> admit(Call& call) const override {
    call.attach(Payer{Bytes(call.metadata().text("payer").value_or(""))});
    return {};
  }
};

TEST(Http2, SomeThreadsAreLeftForTheNextCallerHoweverManyConnectionsTheOthersHave) {
  std::atomic<int> started = 0;
  std::latch go(1);
  Routes routes;
  routes.add_raw("/Slow", CallKind::kUnary, {}, [&](RawCall& call) {
    ++started;
    go.wait();
    return call.write("");
  });
  const TestPort port(
      {.gate = std::make_shared<PayerGate>(), .threads = {.calls = 12, .streams = 12}},
      std::move(routes));
  std::list<RawHttp2> clients;
  std::vector<std::pair<RawHttp2*, uint32_t>> calls;
  for (const auto& [payer, threads] : {std::pair("greedy", 6), {"too", 6 + 3}}) {
    for (int connection = 0; connection < 10; ++connection) {
      RawHttp2& client = clients.emplace_back(port.address());
      for (int i = 0; i < 2; ++i) {
        client.open("Wait", {{"payer", payer}});
        calls.emplace_back(&client, client.open("/Slow", {{"payer", payer}}));
        client.send_all(calls.back().second, framed(""));
      }
    }
    EXPECT_TRUE(eventually([&] { return started == threads && port.open_handlers() == threads; }));
    const uint32_t late = clients.back().open("Wait", {{"payer", payer}});
    EXPECT_EQ(clients.back().await_end(late).status(), "8 Too many open streams.");
  }

  RawHttp2 next(port.address());
  const HeaderMap pays = {{"payer", "next"}, {"grpc-timeout", "20S"}};
  for (int i = 0; i < 5; ++i) {
    for (const char* method : {"EchoPooled", "Count"}) {
      EXPECT_EQ(next.call(method, framed(""), pays).status(), "0");
    }
  }
  EXPECT_EQ(started, 6 + 3);
  go.count_down();
  for (const auto& [client, call] : calls) EXPECT_EQ(client->await_end(call).status(), "0");
}

TEST(Http2, CallsOfOtherNodesNeedNoThreadOfThoseThatMayWaitForThem) {
  std::atomic<int> started = 0;
  std::latch go(1);
  Routes routes;
  routes.add_raw("/Call", CallKind::kUnary, {}, [&](RawCall& call) {
    ++started;
    go.wait();
    return call.write("");
  });
  for (const auto& [path, kind] :
       {std::pair("/Forwarded", CallKind::kUnary), {"/Snapshot", CallKind::kServerStream}}) {
    routes.add_raw(path, kind, {.traffic = Traffic::kForwarded},
                   [](RawCall& call) { return call.write(""); });
  }
  const TestPort port({.threads = {.calls = 4, .streams = 4}}, std::move(routes));
  std::list<RawHttp2> clients;
  for (int i = 0; i < 8; ++i) {
    RawHttp2& client = clients.emplace_back(port.address());
    client.open("Wait");
    client.send_all(client.open("/Call"), framed(""));
  }
  ASSERT_TRUE(eventually([&] { return started == 3; }));
  RawHttp2 node(port.address());
  for (const char* path : {"/Forwarded", "/Snapshot"}) {
    EXPECT_EQ(node.call(path, framed(""), {{"grpc-timeout", "5S"}}).status(), "0");
  }
  go.count_down();
  for (RawHttp2& client : clients) EXPECT_EQ(client.await_end(3).status(), "0");
}

TEST(Http2, WhoBeginsAnewWaitsForNoThreadOfHisOtherCalls) {
  std::atomic<int> holds = 0, bigs = 0, slows = 0;
  std::latch go(1), end(1);
  Routes routes;
  routes.add_raw("/Hold", CallKind::kUnary, {}, [&](RawCall& call) -> Result<> {
    TRY(call.keep(25 << 20));
    ++holds;
    end.wait();
    return call.write("");
  });
  routes.add_raw("/Slow", CallKind::kUnary, {}, [&](RawCall& call) -> Result<> {
    ++slows;
    end.wait();
    return call.write("");
  });
  routes.add_raw("/Big", CallKind::kUnary, {.may_begin_anew = true},
                 [&](RawCall& call) -> Result<> {
                   TRY(call.read());
                   if (++bigs == 1) go.wait();
                   if (const auto kept = call.keep(40 << 20); !kept) {
                     call.begin_anew();
                     return fail(kept.error());
                   }
                   return call.write("");
                 });
  const TestPort port({.gate = std::make_shared<PayerGate>(),
                       .memory = std::make_shared<Ledger>(64 << 20),
                       .threads = {.calls = 4, .streams = 4}},
                      std::move(routes));
  RawHttp2 one(port.address()), two(port.address());
  one.send_all(one.open("/Hold", {{"payer", "one"}}), framed(""));
  ASSERT_TRUE(eventually([&] { return holds == 1; }));
  one.send_all(one.open("/Big", {{"payer", "one"}}), framed(""));
  ASSERT_TRUE(eventually([&] { return bigs == 1; }));
  one.send_all(one.open("/Slow", {{"payer", "one"}}), framed(""));
  EXPECT_TRUE(one.sync());
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(slows, 0);
  go.count_down();
  ASSERT_TRUE(eventually([&] { return slows == 1; }));
  const auto call = two.call("/Big", framed(""), {{"payer", "two"}, {"grpc-timeout", "3S"}});
  EXPECT_EQ(call.status(), "0");
  end.count_down();
}

TEST(Http2, CallsThatWaitForAThreadHoldNoTurnThatOthersNeed) {
  Routes routes;
  routes.add_raw("/Slow", CallKind::kUnary, {}, [&](RawCall& call) {
    call.sleep_for(1ms);
    ComputingTurn::renew();
    return call.write("");
  });
  const TestPort port({.gate = std::make_shared<PayerGate>(),
                       .memory = std::make_shared<Ledger>(1 << 30, 1),
                       .threads = {.calls = 8, .streams = 1}},
                      std::move(routes));
  std::list<RawHttp2> clients;
  for (int connection = 0; connection < 20; ++connection) {
    RawHttp2& client = clients.emplace_back(port.address());
    for (int i = 0; i < 10; ++i) {
      client.send_all(client.open("/Slow", {{"payer", "one"}, {"grpc-timeout", "20S"}}),
                      framed(""));
    }
  }
  for (RawHttp2& client : clients) {
    for (int i = 0; i < 10; ++i) EXPECT_EQ(client.await_end(2 * i + 1).status(), "0");
  }
}

TEST(Http2, WhoLeavesGivesUpHisThreadOrHisPlaceInLineForOne) {
  std::atomic<int> started = 0;
  Routes routes;
  routes.add_raw("/Hold", CallKind::kUnary, {}, [&](RawCall& call) {
    ++started;
    call.sleep_for(std::chrono::nanoseconds::max());
    return Result<>();
  });
  TestPort port({.gate = std::make_shared<PayerGate>(), .threads = {.calls = 4, .streams = 4}},
                std::move(routes));
  RawHttp2 one(port.address()), other(port.address());
  const auto hold = [](RawHttp2& client, HeaderMap headers) {
    const uint32_t call = client.open("/Hold", std::move(headers));
    client.send_all(call, framed(""));
    return call;
  };
  const HeaderMap pays = {{"payer", "greedy"}};
  const uint32_t first = hold(one, pays);
  hold(one, pays);
  ASSERT_TRUE(eventually([&] { return started == 2; }));
  const uint32_t late = hold(one, {{"payer", "greedy"}, {"grpc-timeout", "50m"}});
  EXPECT_EQ(one.await_end(late).status(), "4 Deadline Exceeded");
  hold(other, pays);
  ASSERT_TRUE(other.sync());
  EXPECT_EQ(started, 2);
  one.socket().send(reset_frame(first));
  EXPECT_TRUE(eventually([&] { return started == 3; }));

  for (RawHttp2* client : {&one, &other}) {
    for (int i = 0; i < 50; ++i) hold(*client, pays);
    ASSERT_TRUE(client->sync());
  }
  port.stop();
}

TEST(Http2, InputThatIsCostlyToReadLeavesTurnsForTheNeighbours) {
  struct CostlyGate final : Gate {
    bool guards(std::string_view path) const override {
      seen.emplace_back(path);
      if (seen.size() == 1) while_busy();
      std::this_thread::sleep_for(1ms);
      return false;
    }
    Result<> admit(Call&) const override { return {}; }
    std::function<void()> while_busy;
    mutable std::vector<std::string> seen;
  };
  const auto gate = std::make_shared<CostlyGate>();
  std::latch busy(1), sent(1);
  gate->while_busy = [&] {
    busy.count_down();
    sent.wait();
  };
  TestPort port({.gate = gate, .io_threads = 1});
  RawHttp2 costly(port.address()), neighbour(port.address());
  ASSERT_TRUE(costly.sync() && neighbour.sync());

  neighbour.open("/First");
  busy.wait();
  uint32_t last = 0;
  for (int i = 0; i < 14; ++i) last = costly.open("/Costly", {{"a", Bytes(4000, 'x')}});
  const uint32_t quick = neighbour.open("/Quick");
  sent.count_down();
  costly.await_end(last);
  neighbour.await_end(quick);
  port.stop();
  EXPECT_EQ(gate->seen.back(), "/Costly");
}

}  // namespace
}  // namespace kelbrant::edge
