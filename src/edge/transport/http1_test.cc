#include <list>
#include <thread>

#include <fmt/core.h>

#include "base/testing/test.h"
#include "base/text/base64.h"
#include "edge/testing/raw_socket.h"
#include "edge/testing/test_port.h"

namespace kelbrant::edge {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

const Bytes kOk = framed("grpc-status:0\r\n", 0x80);

std::string head(std::string_view method, std::string_view fields,
                 std::string_view type = "application/grpc-web+proto") {
  return fmt::format("POST {} HTTP/1.1\r\nHost: test\r\nContent-Type: {}\r\n{}\r\n",
                     test_path(method), type, fields);
}

Bytes post(std::string_view method, ByteView body, std::string_view fields = "",
           std::string_view type = "application/grpc-web+proto") {
  return head(method, fmt::format("Content-Length: {}\r\n{}", body.size(), fields), type) +
         Bytes(body);
}

Bytes chunk(ByteView data) { return fmt::format("{:X};note=1\r\n{}\r\n", data.size(), data); }

Bytes read_chunk(RawSocket& socket) {
  const Bytes data = socket.read(std::stoul(socket.read_through("\r\n"), nullptr, 16));
  EXPECT_EQ(socket.read(2), "\r\n");
  return data;
}

struct Answer {
  explicit Answer(RawSocket& socket) : head(socket.read_through("\r\n\r\n")) {
    constexpr std::string_view kLength = "content-length: ";
    if (head.contains(kLength)) {
      body = socket.read(std::stoul(head.substr(head.find(kLength) + kLength.size())));
    } else if (head.contains("transfer-encoding: chunked")) {
      for (Bytes data; !(data = read_chunk(socket)).empty();) body += data;
    } else {
      body = socket.read_to_end();
    }
  }

  std::string head;
  Bytes body;
};

TEST(Http1, AnswersOneRequestAfterAnotherHoweverTheyAreCut) {
  const Bytes large = framed(Bytes(300'000, 'x'));
  const Bytes hi = framed("hi");
  constexpr std::string_view kText = "application/grpc-web-text";
  const struct {
    Bytes request;
    std::string status;
    Bytes body;
  } cases[] = {
      {post("Echo", hi), "200", hi + kOk},
      {post("EchoPooled", large), "200", large + kOk},
      {post("Nothing", large), "200", framed("grpc-status:12\r\n", 0x80)},
      {post("Busy", hi, "Upgrade: h2c\r\nConnection: Upgrade\r\n"), "200",
       framed("grpc-status:8\r\ngrpc-message:shard write queue saturated; retry after 250 ms\r\n"
              "grpc-status-details-bin:GgMI+gE\r\n",
              0x80)},
      {head("Count", "Transfer-Encoding: Chunked\r\n") + chunk(hi + hi.substr(0, 3)) +
           chunk(hi.substr(3)) + "0\r\nA-Trailer: x\r\n\r\n",
       "200", framed("4") + kOk},
      {post("Repeat", framed("3 2 1")), "200", framed("zz") + framed("zz") + framed("zz") + kOk},
      {post("Gated", "", "UCAN-Invocation-Bin: aGk\r\nucan-invocation-bin: !\r\n"), "200",
       hi + kOk},
      {post("Echo", to_base64(hi.substr(0, 2)) + to_base64_unpadded(hi.substr(2)), "", kText),
       "200", to_base64(hi + kOk)},
      {post("Echo", hi, "Accept: application/grpc-web-text\r\n"), "200", to_base64(hi + kOk)},
      {post("Echo", to_base64(hi) + "!!!!", "", kText), "200",
       to_base64(
           framed("grpc-status:13\r\ngrpc-message:Request body is not valid base64.\r\n", 0x80))},
      {"\r\nPOST http://test" + post("Echo?query", hi).substr(5), "200", hi + kOk},
      {post("Echo", hi, "", "application/json"), "415", ""},
      {post("Echo", hi, "", "application/grpc-web+json"), "415", ""},
      {post("Echo", hi, "", "application/grpc"), "415", ""},
      {"GET / HTTP/1.1\r\n\r\n", "405", ""},
      {"OPTIONS /kelbrant.v1.X/Y HTTP/1.1\r\nOrigin: https://a.example\r\n\r\n", "200", ""}};
  Bytes all;
  for (const auto& [request, status, body] : cases) all += request;

  const TestPort port;
  for (const size_t step : {size_t{3}, all.size()}) {
    RawSocket client(port.address());
    const std::jthread sender([&] {
      for (size_t at = 0; at < all.size(); at += step) client.send(ByteView(all).substr(at, step));
    });
    for (const auto& [request, status, body] : cases) {
      const Answer answer(client);
      EXPECT_THAT(answer.head, StartsWith("HTTP/1.1 " + status)) << request.substr(0, 200);
      EXPECT_TRUE(answer.body == body) << request.substr(0, 200) << answer.body.substr(0, 200);
      for (const std::string name :
           {"allow-origin", "allow-methods", "allow-headers", "expose-headers"}) {
        EXPECT_THAT(answer.head, HasSubstr("\r\naccess-control-" + name + ": *\r\n"));
      }
      EXPECT_THAT(answer.head, Not(testing::ContainsRegex("credentials|max-age")));
    }
  }
}

TEST(Http1, RefusesWhatCouldBeReadInTwoWaysAndCloses) {
  const std::string chunked = head("Count", "Transfer-Encoding: chunked\r\n");
  const std::pair<std::string, std::string> cases[] = {
      {head("Echo", "Content-Length: 0\r\nContent-Length: 5\r\n"), "400"},
      {head("Echo", "Content-Length: 0, 0\r\n"), "400"},
      {head("Echo", "Content-Length: +0\r\n"), "400"},
      {head("Echo", "Content-Length: 18446744073709551616\r\n"), "400"},
      {head("Echo", "Content-Length: 0\r\nTransfer-Encoding: chunked\r\n"), "400"},
      {head("Echo", "Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked\r\n"), "400"},
      {head("Echo", "Transfer-Encoding: gzip, chunked\r\n"), "501"},
      {head("Echo", "Content-Length : 0\r\n"), "400"},
      {head("Echo", "A: b\r\n c: d\r\n"), "400"},
      {head("Echo", "A: b\nContent-Length: 0\r\n"), "400"},
      {head("Echo", "A: b\rContent-Length: 0\r\n"), "400"},
      {head("Echo", "A: " + std::string(16 << 10, 'x') + "\r\n"), "431"},
      {"POST / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n", "400"},
      {"POST  / HTTP/1.1\r\n\r\n", "400"},
      {"PRI * HTTP/2.0\r\n\r\nXX", "505"},
      {chunked + "0x1\r\n", "400"},
      {chunked + "-1\r\n", "400"},
      {chunked + "10000000000000000\r\n", "400"},
      {chunked + "1\r\n" + '\0' + "b\r\n", "400"},
      {chunked + "0\r\n", "400"},
      {chunked + "1;" + std::string(20'000, 'x'), "400"}};
  const TestPort port;
  for (const auto& [request, status] : cases) {
    RawSocket client(port.address());
    client.send(request + post("Echo", framed("smuggled")));
    const Bytes answer = client.read_to_end();
    EXPECT_THAT(answer, StartsWith("HTTP/1.1 " + status)) << request.substr(0, 200);
    EXPECT_THAT(answer, Not(HasSubstr("smuggled")));
  }
}

TEST(Http1, SendsEachStreamedMessageAtOnce) {
  const TestPort port;
  RawSocket client(port.address());
  client.send(head("Chat", "Transfer-Encoding: chunked\r\n") + chunk(framed("one")));
  client.read_through("\r\n\r\n");
  EXPECT_EQ(read_chunk(client), framed("one"));
  client.send(chunk(framed("two")));
  EXPECT_EQ(read_chunk(client), framed("two"));
  client.send("0\r\n\r\n");
  EXPECT_EQ(read_chunk(client), kOk);
}

TEST(Http1, ReadsOnToTheLastChunkBehindAMessageThatFillsItsWindow) {
  const TestPort port;
  RawSocket client(port.address());
  const Bytes message = framed(Bytes(65'530, 'x'));
  client.send(head("Echo", "Transfer-Encoding: chunked\r\n") + chunk(message));
  for (const char byte : std::string_view("0\r\n\r\n")) {
    std::this_thread::sleep_for(5ms);
    client.send({&byte, 1});
  }
  EXPECT_TRUE(Answer(client).body == message + kOk);
}

TEST(Http1, AsksForABodyOnlyIfItWillBeRead) {
  const TestPort port;
  RawSocket client(port.address());
  constexpr std::string_view kFields = "Content-Length: 7\r\nExpect: 100-continue\r\n";
  client.send(head("Echo", kFields));
  EXPECT_EQ(client.read_through("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  client.send(framed("hi"));
  EXPECT_EQ(Answer(client).body, framed("hi") + kOk);

  client.send(head("Gated", kFields));
  EXPECT_THAT(client.read_to_end(), AllOf(StartsWith("HTTP/1.1 200"), HasSubstr("grpc-status:16")));
}

TEST(Http1, ClosesAfterTheAnswerIfTheCallerWantsIt) {
  const TestPort port;
  Bytes old = post("Repeat", framed("2 1 20"));
  old.replace(old.find("HTTP/1.1"), 8, "HTTP/1.0");
  for (const Bytes& request : {old, post("Repeat", framed("2 1 20"), "Connection: a, Close\r\n")}) {
    RawSocket client(port.address());
    client.send(request);
    const Answer answer(client);
    EXPECT_EQ(answer.body, framed("z") + framed("z") + kOk);
    EXPECT_FALSE(request == old && answer.head.contains("chunked"));
    EXPECT_EQ(client.read_to_end(), "");
  }
}

TEST(Http1, StopsReadingForACallThatDoesNotAndStillSeesTheCallerLeave) {
  const TestPort port;
  const Bytes request = post("Wait", framed(Bytes(4 << 20, 'x')) + Bytes(60 << 20, '\0'));
  {
    RawSocket client(port.address());
    EXPECT_LT(client.send_until_stalled(request), 32 << 20);  // the kernel holds some
  }
  const TestPort other;
  {
    RawSocket client(other.address());
    client.send(request.substr(0, (4 << 20) + 70'000));
    ASSERT_TRUE(eventually([&] { return other.open_handlers() == 1; }));
  }
  EXPECT_TRUE(eventually([&] { return other.open_handlers() == 0; }));
}

TEST(Http1, GivesUpOnCallersThatNeverFinishTheirOpening) {
  const TestPort port({}, {}, {.opening = 50ms});
  for (const std::string& start : {std::string(), std::string("PRI * "), std::string("POST /a"),
                                   head("Nothing", "Content-Length: 9\r\n")}) {
    RawSocket client(port.address());
    client.send(start);
    EXPECT_THAT(client.read_to_end(), testing::AnyOf("", HasSubstr("grpc-status:12")));
  }
}

TEST(Http1, GivesUpOnCallersWhoStallOrLeaveTheConnectionIdle) {
  const TestPort port({}, {}, {.opening = 200ms});
  const Bytes echo = post("Echo", framed("hi"));
  // A busy machine may be late with a request, and the port then gives up without an answer.
  const auto is_told = [&](ByteView request, std::string_view last_words) {
    RawSocket client(port.address());
    client.send(request);
    return client.read_to_end().contains(last_words);
  };
  EXPECT_TRUE(eventually([&] { return is_told(echo, framed("hi") + kOk); }));
  EXPECT_TRUE(eventually([&] {
    return is_told(ByteView(echo).substr(0, echo.size() - 1), "The request message has stalled.");
  }));
}

TEST(Http1, HasRoomForANewCallerOnceIdleConnectionsAreClosed) {
  const TestPort port({.max_connections = 4}, {}, {.opening = 200ms});
  std::list<RawSocket> crowd;
  for (int i = 0; i < 20; ++i) crowd.emplace_back(port.address()).send(post("Echo", framed("")));
  EXPECT_TRUE(eventually([&] {
    RawSocket client(port.address());
    client.send(post("Echo", framed("hi")));
    return client.read_to_end().ends_with(framed("hi") + kOk);
  }));
}

}  // namespace
}  // namespace kelbrant::edge
