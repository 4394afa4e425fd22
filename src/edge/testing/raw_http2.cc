#include "edge/testing/raw_http2.h"

#include <algorithm>

#include <nghttp2/nghttp2.h>

#include "base/result.h"
#include "base/varint.h"
#include "edge/testing/test_port.h"

namespace kelbrant::edge {
namespace {

constexpr size_t kMaxFrameSize = 16 << 10;
constexpr size_t kFrameHeaderSize = 9;

Bytes be32(uint32_t value) {
  Bytes bytes;
  append_be(bytes, value);
  return bytes;
}

void append_hpack_text(Bytes& block, std::string_view text) {
  block += static_cast<char>(std::min<size_t>(text.size(), 127));
  if (text.size() >= 127) append_varint(block, text.size() - 127);
  block += text;
}

nghttp2_hd_inflater* new_inflater() {
  nghttp2_hd_inflater* inflater = nullptr;
  nghttp2_hd_inflate_new(&inflater);
  return inflater;
}

}  // namespace

Bytes http2_frame(FrameType type, uint8_t flags, uint32_t stream, ByteView payload) {
  return be32(payload.size() << 8 | static_cast<uint8_t>(type)) + static_cast<char>(flags) +
         be32(stream) + Bytes(payload);
}

Bytes reset_frame(uint32_t stream) {
  return http2_frame(FrameType::kReset, 0, stream, be32(NGHTTP2_CANCEL));
}

std::string RawHttp2::Stream::status() const {
  if (!fields.contains("grpc-status")) return "(none)";
  return fields.at("grpc-status") +
         (fields.contains("grpc-message") ? ' ' + fields.at("grpc-message") : "");
}

RawHttp2::RawHttp2(const std::string& address, uint32_t reply_window)
    : socket_(address), inflater_(new_inflater(), nghttp2_hd_inflate_del) {
  const Bytes window_setting = Bytes{0, NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE} + be32(reply_window);
  socket_.send(NGHTTP2_CLIENT_MAGIC + http2_frame(FrameType::kSettings, 0, 0, window_setting) +
               http2_frame(FrameType::kWindowUpdate, 0, 0, be32(1 << 30)));
}

uint32_t RawHttp2::open(std::string_view method, HeaderMap headers, bool end) {
  headers.insert({{":authority", "test"},
                  {":method", "POST"},
                  {":path", test_path(method)},
                  {":scheme", "http"},
                  {"content-type", "application/grpc"}});
  Bytes block;
  for (const auto& [name, value] : headers) {
    block += '\0';
    append_hpack_text(block, name);
    append_hpack_text(block, value);
  }
  const uint32_t stream = std::exchange(next_stream_, next_stream_ + 2);
  for (size_t at = 0; at < block.size(); at += kMaxFrameSize) {
    const uint8_t flags = (at == 0 && end ? NGHTTP2_FLAG_END_STREAM : 0) |
                          (at + kMaxFrameSize >= block.size() ? NGHTTP2_FLAG_END_HEADERS : 0);
    socket_.send(http2_frame(at == 0 ? FrameType::kHeaders : FrameType::kContinuation, flags,
                             stream, block.substr(at, kMaxFrameSize)));
  }
  return stream;
}

// The connection's window is left out of account: the server gives it back on receipt.
ByteView RawHttp2::offer(uint32_t id, ByteView body) {
  Stream& stream = streams_[id];
  while (!body.empty() && stream.window > 0) {
    const ByteView part = body.substr(0, std::min(kMaxFrameSize, stream.window));
    socket_.send(http2_frame(FrameType::kData, 0, id, part));
    body.remove_prefix(part.size());
    stream.window -= part.size();
    stream.sent += part.size();
  }
  return body;
}

void RawHttp2::send_all(uint32_t stream, ByteView body) {
  while (!(body = offer(stream, body)).empty()) {
    if (streams_[stream].ended || !read_frame()) return;
  }
  socket_.send(http2_frame(FrameType::kData, NGHTTP2_FLAG_END_STREAM, stream, ""));
}

const RawHttp2::Stream& RawHttp2::await_end(uint32_t stream) {
  while (!streams_[stream].ended && read_frame()) {
  }
  return streams_[stream];
}

RawHttp2::Stream RawHttp2::call(std::string_view method, ByteView body, HeaderMap headers) {
  const uint32_t stream = open(method, std::move(headers));
  send_all(stream, body);
  return await_end(stream);
}

// Twice, because the answer to a ping overtakes what was queued with it.
bool RawHttp2::sync() {
  for (int round = 0; round < 2; ++round) {
    socket_.send(http2_frame(FrameType::kPing, 0, 0, "sync-me!"));
    for (const uint64_t before = ping_answers_; ping_answers_ == before;) {
      if (!read_frame()) return false;
    }
  }
  return true;
}

std::optional<FrameType> RawHttp2::read_frame() {
  const Bytes header = socket_.read(kFrameHeaderSize);
  if (header.size() < kFrameHeaderSize) return std::nullopt;
  const size_t size = load_be<uint32_t>(header.data()) >> 8;
  const Bytes payload = socket_.read(size);
  if (payload.size() < size) return std::nullopt;
  const auto type = static_cast<FrameType>(header[3]);
  Stream& stream = streams_[load_be<uint32_t>(header.data() + 5)];
  if (type == FrameType::kData) stream.body += payload;
  if (type == FrameType::kHeaders) read_fields(payload, stream.fields);
  if (type == FrameType::kWindowUpdate) stream.window += load_be<uint32_t>(payload.data());
  if (type == FrameType::kPing && payload == "sync-me!") ++ping_answers_;
  stream.ended |= type == FrameType::kReset ||
                  (type <= FrameType::kHeaders && (header[4] & NGHTTP2_FLAG_END_STREAM) != 0);
  return type;
}

void RawHttp2::read_fields(ByteView block, HeaderMap& fields) {
  for (int flags = 0; (flags & NGHTTP2_HD_INFLATE_FINAL) == 0;) {
    nghttp2_nv field;
    const ssize_t used =
        nghttp2_hd_inflate_hd2(inflater_.get(), &field, &flags,
                               reinterpret_cast<const uint8_t*>(block.data()), block.size(), 1);
    INVARIANT(used >= 0, "the server's headers can be read");
    block.remove_prefix(used);
    if ((flags & NGHTTP2_HD_INFLATE_EMIT) != 0) {
      fields[{field.name, field.name + field.namelen}].assign(field.value,
                                                              field.value + field.valuelen);
    }
  }
  nghttp2_hd_inflate_end_headers(inflater_.get());
}

}  // namespace kelbrant::edge
