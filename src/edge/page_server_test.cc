#include "edge/page_server.h"

#include <atomic>
#include <future>
#include <list>
#include <optional>

#include "base/testing/test.h"
#include "edge/runtime/event_loop.h"
#include "edge/testing/raw_socket.h"

namespace kelbrant::edge {
namespace {

using namespace std::chrono_literals;

// Answers with the path, or with a page that fills every buffer on its way.
class TestPages {
 public:
  const std::string& address() const { return address_; }
  void stop() { server_.reset(); }

 private:
  Page answer(const RequestHead& request) const {
    return request.path == "/large" ? Page{.file = large_} : Page{.text = request.path};
  }

  Listener listener_ = *Listener::bind("127.0.0.1:0");
  const std::string address_ = listener_.address();
  const Bytes large_ = Bytes(64 << 20, 'x');
  std::optional<PageServer> server_{std::in_place, std::move(listener_),
                                    [this](const RequestHead& request) { return answer(request); }};
};

TEST(PageServer, AnswersOneRequestAfterAnother) {
  const TestPages pages;
  RawSocket client(pages.address());
  client.send("GET /first HTTP/1.1\r\n\r\nHEAD /second HTTP/1.1\r\n\r\nGET /thi");
  EXPECT_EQ(client.read_through("/first"), "HTTP/1.1 200 OK\r\ncontent-length: 6\r\n\r\n/first");
  EXPECT_EQ(client.read_through("\r\n\r\n"), "HTTP/1.1 200 OK\r\ncontent-length: 7\r\n\r\n");
  client.send("rd HTTP/1.1\r\n\r\nPOST /last HTTP/1.1\r\ncontent-length: 9\r\n\r\nbody");
  EXPECT_EQ(client.read_through("/third"), "HTTP/1.1 200 OK\r\ncontent-length: 6\r\n\r\n/third");
  EXPECT_EQ(client.read_to_end(),
            "HTTP/1.1 200 OK\r\ncontent-length: 5\r\nconnection: close\r\n\r\n/last");
}

TEST(PageServer, CallersWhoSendAByteNowAndThenKeepNobodyOut) {
  const TestPages pages;
  std::list<RawSocket> slow;
  for (int i = 0; i < 256; ++i) slow.emplace_back(pages.address()).send("GET / HTTP/1.1\r\nx: ");
  std::atomic<bool> served = false;
  const auto trickle = std::async(std::launch::async, [&] {
    while (!served) {
      for (RawSocket& client : slow) client.send("x");
      std::this_thread::sleep_for(40ms);
    }
  });
  const Instant start = now();
  for (int i = 0; i < 20; ++i) {
    RawSocket client(pages.address());
    client.send("GET /page HTTP/1.1\r\n\r\n");
    EXPECT_THAT(client.read_through("/page"), testing::EndsWith("/page"));
  }
  EXPECT_LT(now() - start, 10s);
  served = true;
}

TEST(PageServer, StopsWhateverItsCallersDo) {
  TestPages pages;
  std::list<RawSocket> clients;
  for (const std::string_view sent :
       {"", "GET / HTTP/1.1\r\n", "GET /large HTTP/1.1\r\n\r\n",
        "POST / HTTP/1.1\r\ncontent-length: 9\r\n\r\n", "GET / HTTP/1.1\r\n\r\n"}) {
    clients.emplace_back(pages.address()).send(sent);
  }
  clients.back().read_through("\r\n\r\n/");
  const Instant start = now();
  pages.stop();
  EXPECT_LT(now() - start, 4s);
  for (RawSocket& client : clients) EXPECT_LT(client.read_to_end().size(), 64 << 20);
}

}  // namespace
}  // namespace kelbrant::edge
