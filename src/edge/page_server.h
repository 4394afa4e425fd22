// Answers plain HTTP/1.1 on an address of its own: small pages and files for browsers and scrapers.
// It speaks neither gRPC nor TLS. The pages come from its handler.
//
//   auto listener = TRY(Listener::bind("127.0.0.1:8080"));
//   PageServer server(std::move(listener), [](const RequestHead&) { return Page{.text = "hello"};
//   });
//
// Each connection has a thread. When there are too many, the one that has gone longest without a
// request makes room for the next.

#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "edge/grpc/http.h"
#include "edge/listener.h"

namespace kelbrant::edge {

struct Page {
  std::string_view status = "200";
  std::vector<Field> headers;  // besides those about the length and the connection
  std::string text;            // the body, or else:
  ByteView file;               // bytes that outlive the server
};

class PageServer {
 public:
  // Called on worker threads, several at a time, and may block. The bodies of requests are ignored.
  using Handler = std::function<Page(const RequestHead& request)>;

  PageServer(Listener listener, Handler handler);

  // Closes every connection and waits for the handlers.
  ~PageServer();

 private:
  class Core;
  std::unique_ptr<Core> core_;
};

}  // namespace kelbrant::edge
