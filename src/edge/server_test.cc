// The port as the stock gRPC client meets it.

#include "edge/server.h"

#include <atomic>
#include <future>
#include <list>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/random.h"
#include "base/testing/test.h"
#include "base/threads/thread.h"
#include "edge/testing/certificates.h"
#include "edge/testing/raw_http2.h"
#include "edge/testing/stock_client.h"
#include "edge/testing/test_port.h"

namespace kelbrant::edge {
namespace {

using namespace std::chrono_literals;
using testing::StartsWith;

Bytes noise(size_t size) {
  Random random(size);
  Bytes bytes;
  while (bytes.size() < size) append_le(bytes, random.next());
  return bytes.substr(0, size);
}

// The reply, or the status.
std::string ask(const StockChannel& channel, std::string_view method, ByteView request = "") {
  const Result<Bytes> reply = StockCall(channel, method).unary(request);
  return reply ? *reply : reply.error().message();
}

StockChannel tls_channel(const TestPort& port, const TestIdentity& server,
                         const TestIdentity* client = nullptr) {
  return stock_channel(port.address(),
                       grpc::SslCredentials({server.ca_pem, client ? client->key_pem : "",
                                             client ? client->chain_pem() : ""}));
}

void use_all_kinds_of_call(const StockChannel& channel) {
  for (const size_t size : {0, 2, 65'530, 65'531, 70'000, 4 << 20}) {
    EXPECT_TRUE(ask(channel, "Echo", noise(size)) == noise(size)) << size;
    EXPECT_TRUE(ask(channel, "EchoPooled", noise(size)) == noise(size)) << size;
  }

  StockCall count(channel, "Count");
  count.start();
  for (const size_t size : {3, 0, 3 << 20, 100, 2 << 20}) ASSERT_TRUE(count.write(noise(size)));
  count.end_writes();
  EXPECT_EQ(count.read(), std::to_string(103 + (5 << 20)));
  EXPECT_OK(count.finish());

  StockCall repeat(channel, "Repeat");
  repeat.start();
  repeat.write("300 5000 0");
  repeat.end_writes();
  for (int i = 0; i < 300; ++i) ASSERT_EQ(repeat.read(), Bytes(5000, 'z'));
  EXPECT_EQ(repeat.read(), std::nullopt);
  EXPECT_OK(repeat.finish());

  StockCall chat(channel, "Chat");
  chat.start();
  for (const size_t size : {1, 0, 1 << 20, 7, 3 << 20}) {
    ASSERT_TRUE(chat.write(noise(size)));
    EXPECT_TRUE(chat.read() == noise(size)) << size;
  }
  chat.end_writes();
  EXPECT_OK(chat.finish());
}

TEST(Server, ServesAllKindsOfCall) {
  const TestPort port;
  use_all_kinds_of_call(stock_channel(port.address()));
}

TEST(Server, ServesAllKindsOfCallOverTlsBesideStalledHandshakes) {
  const TestIdentity node = TestIdentity::mint("ca");
  const TestPort port({.tls = TlsConfig{node.chain_pem(), node.key_pem}});
  std::list<RawSocket> stalled;
  for (int i = 0; i < 8; ++i) stalled.emplace_back(port.address()).send(hex_bytes("16 0301 0200"));
  use_all_kinds_of_call(tls_channel(port, node));
}

TEST(Server, TellsHandlersWhatThePeerPresented) {
  const TestIdentity node = TestIdentity::mint("ca");
  const TestIdentity known = TestIdentity::mint("clients");
  const TestIdentity stranger = TestIdentity::mint("clients");
  const struct {
    std::optional<std::string> client_ca;
    bool ask;
    const TestIdentity* client;
    std::string answer;
  } cases[] = {{std::nullopt, false, &known, "0 unverified"},
               {std::nullopt, true, nullptr, "0 unverified"},
               {std::nullopt, true, &stranger, "2 unverified"},
               {known.ca_pem, false, &known, "2 verified"},
               {known.ca_pem, false, &stranger, "UNAVAILABLE"},
               {known.ca_pem, true, nullptr, "UNAVAILABLE"}};
  for (const auto& [client_ca, asks, client, answer] : cases) {
    const TestPort port({.tls = TlsConfig{node.chain_pem(), node.key_pem, client_ca, asks}});
    EXPECT_THAT(ask(tls_channel(port, node, client), "Peer"), StartsWith(answer));
  }
}

TEST(Server, RefusesUnusableTlsMaterial) {
  const TestIdentity node = TestIdentity::mint("ca");
  const std::pair<TlsConfig, std::string> cases[] = {
      {{"", node.key_pem}, "certificate chain"},
      {{node.cert_pem + node.ca_pem.substr(0, 100), node.key_pem}, "certificate chain"},
      {{node.cert_pem, "nonsense"}, "private key"},
      {{node.cert_pem, TestIdentity::mint("other").key_pem}, "private key"},
      {{node.cert_pem, node.key_pem, ""}, "client CA"}};
  for (const auto& [tls, what] : cases) {
    EXPECT_THAT(error_text(Server::start(must(Listener::bind("127.0.0.1:0")), {}, {.tls = tls})),
                StartsWith("tls: unusable " + what));
  }
}

TEST(Server, BindsOnlyAFreeAddressAndKeepsEarlyCallersWaiting) {
  for (const std::string address : {"localhost:1", "127.0.0.1", "127.0.0.1:65536", "::1:80"}) {
    EXPECT_EQ(error_text(Listener::bind(address)),
              "failed to bind " + address + ": invalid socket address syntax");
  }
  Listener listener = must(Listener::bind("127.0.0.1:0"));
  const std::string address = listener.address();
  EXPECT_EQ(error_text(Listener::bind(address)),
            "failed to bind " + address + ": Address already in use");

  RawHttp2 early(address);
  const uint32_t call = early.open("Echo");
  auto server = must(Server::start(std::move(listener), {}));
  EXPECT_EQ(early.await_end(call).status(), "12");
  server.reset();
  EXPECT_OK(Listener::bind(address));
}

TEST(Server, LetsCallsWaitUntilItIsOpen) {
  std::atomic<bool> is_open = false;
  TestPort port({.is_open = &is_open});
  const StockChannel channel = stock_channel(port.address());
  const auto ask_for = [&](const char* method) {
    return std::async(std::launch::async, [&, method] { return ask(channel, method, "hi"); });
  };
  auto quick = ask_for("Echo");
  auto pooled = ask_for("EchoPooled");
  EXPECT_EQ(quick.wait_for(100ms), std::future_status::timeout);
  EXPECT_EQ(pooled.wait_for(0ms), std::future_status::timeout);
  is_open = true;
  EXPECT_EQ(quick.get(), "hi");
  EXPECT_EQ(pooled.get(), "hi");

  is_open = false;
  auto refused = ask_for("Echo");
  EXPECT_EQ(refused.wait_for(100ms), std::future_status::timeout);
  port.stop();
  EXPECT_NE(refused.get(), "hi");
}

TEST(Server, HoldsMessagesToTheLimitsOfTheirMethod) {
  const TestPort port;
  const StockChannel channel = stock_channel(port.address());
  constexpr std::string_view kEcho = "/kelbrant.v1.LargeTest/Echo";
  constexpr std::string_view kCount = "/kelbrant.v1.LargeTest/Count";
  EXPECT_EQ(ask(channel, "Echo", Bytes((4 << 20) + 1, 'x')),
            "RESOURCE_EXHAUSTED: Received message larger than max (4194305 vs. 4194304)");
  EXPECT_EQ(ask(channel, kCount, Bytes(16 << 20, 'x')), "16777216");
  EXPECT_EQ(ask(channel, kCount, Bytes((16 << 20) + 1, 'x')),
            "RESOURCE_EXHAUSTED: Received message larger than max (16777217 vs. 16777216)");
  EXPECT_EQ(ask(channel, kEcho, Bytes(9'437'248, 'x')).size(), 9'437'248);
  EXPECT_EQ(ask(channel, kEcho, Bytes(9'437'249, 'x')),
            "RESOURCE_EXHAUSTED: Sent message larger than max (9437249 vs. 9437248)");
}

TEST(Server, CompletesMoreLargeRequestsAtOnceThanAConnectionMayHold) {
  const TestPort port;
  const StockChannel channel = stock_channel(port.address());
  const Bytes request(16 << 20, 'x');
  std::vector<Thread> callers;
  for (int i = 0; i < 10; ++i) {
    callers.emplace_back("caller", [&] {
      EXPECT_EQ(ask(channel, "/kelbrant.v1.LargeTest/Count", request), "16777216");
    });
  }
}

TEST(Server, CarriesAStatusWithItsTextAndDetails) {
  const TestPort port;
  const StockChannel channel = stock_channel(port.address());
  EXPECT_EQ(
      StockCall(channel, "Busy").unary("").error(),
      (Status{StatusCode::kResourceExhausted, "shard write queue saturated; retry after 250 ms",
              hex_bytes("1A 03 08 FA 01")}));
  EXPECT_EQ(ask(channel, "Fail", "5  100% Grüße\r\n€ "), "NOT_FOUND:  100% Grüße\r\n€ ");
  EXPECT_EQ(ask(channel, "/kelbrant.v1.MetaService/GetRoutingTable"), "UNIMPLEMENTED: ");

  for (const std::string character : {"x", "€", "y "}) {
    std::string text;
    while (text.size() < 100'000) text += character;
    const Status status = StockCall(channel, "Fail").unary("9 " + text).error();
    EXPECT_EQ(status.code, StatusCode::kFailedPrecondition);
    EXPECT_GT(status.text.size(), 2600);
    EXPECT_THAT(text, StartsWith(status.text));
  }
}

TEST(Server, CancellingManyCallsLeavesTheirNeighbourUntouched) {
  const TestPort port;
  const StockChannel channel = stock_channel(port.address());
  StockCall neighbour(channel, "Chat");
  neighbour.start();
  for (int i = 0; i < 1500; ++i) {
    StockCall call(channel, "Wait");
    call.start();
    call.context.TryCancel();
    ASSERT_THAT(error_text(call.finish()), StartsWith("CANCELLED"));
  }
  neighbour.write("still here");
  EXPECT_EQ(neighbour.read(), "still here");
  EXPECT_TRUE(eventually([&] { return port.open_handlers() == 1; }));
}

TEST(Server, StoppingCancelsCallsAndWaitsForTheirHandlers) {
  TestPort port;
  StockCall call(stock_channel(port.address()), "Wait");
  call.start();
  ASSERT_TRUE(eventually([&] { return port.open_handlers() == 1; }));
  port.stop();
  EXPECT_THAT(error_text(call.finish()), StartsWith("UNAVAILABLE"));
}

void misbehave_once(const TestPort& port, const StockChannel& channel, Random& random) {
  const std::pair<std::string_view, Bytes> calls[] = {{"Echo", noise(random.below(100'000))},
                                                      {"EchoPooled", noise(random.below(300'000))},
                                                      {"Chat", noise(random.below(100'000))},
                                                      {"Count", noise(random.below(100'000))},
                                                      {"Repeat", "50 40000 0"},
                                                      {"Repeat", "9 9 1"},
                                                      {"Wait", "x"},
                                                      {"Gated", "x"}};
  const auto& [method, request] = calls[random.below(std::size(calls))];
  const std::chrono::microseconds moment(random.below(3000));
  switch (random.below(4)) {
    case 0: {
      StockCall call(channel, method);
      call.start();
      if (random.one_in(2)) call.context.TryCancel();
      if (method != "Wait") call.write(request);
      if (random.one_in(2)) call.end_writes();
      std::this_thread::sleep_for(moment);
      call.context.TryCancel();
      (void)call.finish();
      return;
    }
    case 1:
      (void)StockCall(channel, method, 1ms * random.below(5)).unary(request);
      return;
    case 2: {
      RawHttp2 client(port.address(), random.below(100'000));
      const HeaderMap headers = {{"grpc-timeout", fmt::format("{}u", random.below(3000))},
                                 {"ucan-invocation-bin", "aGk"}};
      for (int i = 0; i < 3; ++i) client.send_all(client.open(method, headers), framed(request));
      std::this_thread::sleep_for(moment);
      return;
    }
    default: {
      const Bytes post = fmt::format(
          "POST {} HTTP/1.1\r\ncontent-type: application/grpc-web\r\ncontent-length: {}\r\n\r\n{}",
          test_path(method), framed(request).size(), framed(request));
      RawSocket client(port.address());
      client.send_until_stalled((post + post).substr(0, random.below(post.size() * 3)));
      std::this_thread::sleep_for(moment);
    }
  }
}

// Most of what this can find, the sanitizers report.
TEST(Server, OutlivesClientsThatCancelVanishAndTimeOutAtRandom) {
  const TestPort port;
  const StockChannel channel = stock_channel(port.address());
  {
    std::vector<Thread> clients;
    for (uint64_t seed = test_seed(), i = 0; i < 4; ++i) {
      clients.emplace_back("client", [&, random = Random(seed + i)]() mutable {
        for (int round = 0; round < 400; ++round) misbehave_once(port, channel, random);
      });
    }
  }
  EXPECT_TRUE(eventually([&] { return port.open_handlers() == 0; }));
  EXPECT_EQ(ask(channel, "Echo", "alive"), "alive");
}

}  // namespace
}  // namespace kelbrant::edge
