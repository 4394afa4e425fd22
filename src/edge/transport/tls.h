// TLS as a function of bytes: it touches no socket and never waits. This is all that the port sees
// of OpenSSL.

#pragma once

#include <memory>
#include <span>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "edge/call.h"
#include "edge/server.h"

namespace kelbrant::edge {

// The server's end of one connection.
class TlsStream {
 public:
  virtual ~TlsStream() = default;

  // Takes bytes from the network and passes on what they decrypt to, by way of the buffer. False
  // once the peer has closed or failed.
  virtual bool decrypt(ByteView records, std::span<char> buffer,
                       FunctionRef<void(ByteView)> deliver) = 0;

  // Both replace `records` by the bytes to send, which include TLS's own messages. So `encrypt`
  // must follow every `decrypt`, if need be with an empty `plain`.
  virtual bool encrypt(ByteView plain, Bytes& records) = 0;
  virtual void say_goodbye(Bytes& records) = 0;

  // Known once something has been delivered.
  virtual Peer peer() const = 0;
};

// The settings of a port. Any thread may use them.
class TlsContext {
 public:
  static kelbrant::Result<std::unique_ptr<TlsContext>> create(const TlsConfig& config);
  virtual ~TlsContext() = default;

  // Null if there is no memory for it.
  virtual std::unique_ptr<TlsStream> accept() const = 0;
};

}  // namespace kelbrant::edge
