// An HTTP/2 client that does only what it is told, so that a test can do what no library would.
// It answers no ping, and the server may send it nothing beyond the window it starts with.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "edge/testing/raw_socket.h"

struct nghttp2_hd_inflater;

namespace kelbrant::edge {

using HeaderMap = std::map<std::string, std::string>;

enum class FrameType : uint8_t {
  kData = 0,
  kHeaders = 1,
  kReset = 3,
  kSettings = 4,
  kPing = 6,
  kGoAway = 7,
  kWindowUpdate = 8,
  kContinuation = 9,
};

Bytes http2_frame(FrameType type, uint8_t flags, uint32_t stream, ByteView payload);
Bytes reset_frame(uint32_t stream);

class RawHttp2 {
 public:
  struct Stream {
    HeaderMap fields;  // headers and trailers
    Bytes body;
    bool ended = false;
    uint64_t sent = 0;
    uint64_t window = 65535;

    // "8 Received message larger than max", as it stands in the trailers.
    std::string status() const;
  };

  explicit RawHttp2(const std::string& address, uint32_t reply_window = 1 << 30);

  // Starts a gRPC call of a test method; the given headers replace the usual ones.
  uint32_t open(std::string_view method, HeaderMap headers = {}, bool end = false);

  // Sends what the stream's window allows now, and returns the rest.
  ByteView offer(uint32_t stream, ByteView body);

  // Sends all of it, unless the stream ends first, and ends the request.
  void send_all(uint32_t stream, ByteView body);

  const Stream& await_end(uint32_t stream);
  Stream call(std::string_view method, ByteView body, HeaderMap headers = {});

  // Returns when the server has dealt with all that was sent; false if it has closed.
  bool sync();

  // Reads one frame and notes what it says; nothing if the server has closed.
  std::optional<FrameType> read_frame();

  Stream& operator[](uint32_t stream) { return streams_[stream]; }
  RawSocket& socket() { return socket_; }

 private:
  void read_fields(ByteView block, HeaderMap& fields);

  RawSocket socket_;
  std::unique_ptr<nghttp2_hd_inflater, void (*)(nghttp2_hd_inflater*)> inflater_;
  std::map<uint32_t, Stream> streams_;
  uint32_t next_stream_ = 1;
  uint64_t ping_answers_ = 0;
};

}  // namespace kelbrant::edge
