// One accepted socket: it does the reading, the writing and TLS, and finds out from the first bytes
// which version of HTTP is to make sense of them. It belongs to its I/O thread until it is closed.

#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

#include "edge/grpc/caller.h"
#include "edge/runtime/byte_queue.h"
#include "edge/runtime/event_loop.h"
#include "edge/runtime/socket.h"
#include "edge/transport/io_thread.h"
#include "edge/transport/tls.h"

namespace kelbrant::edge {

// A version of HTTP on a connection. Destroying it cancels its calls.
class Session {
 public:
  virtual ~Session() = default;

  virtual void receive(ByteView bytes) = 0;
  virtual bool wants_input() const = 0;

  // Appends what there is to send, and stops soon after `out` has reached `enough` bytes.
  virtual void produce(Bytes& out, size_t enough) = 0;

  // Whether there will be no more output.
  virtual bool finished() const = 0;

  // The bytes that it has in memory beside its calls.
  virtual size_t memory() const = 0;
};

class Connection final : public Actor {
 public:
  Connection(IoThread& thread, Socket socket);
  ~Connection() override { thread_.dispatcher_.close_connection(); }
  void start();

  // Has the connection ask its session for output, and whether it wants input, once the work at
  // hand is done.
  void schedule();

  // A call has gone on, perhaps past the gate, for which the connection may have waited to read on.
  void on_call_progress() {
    if (std::exchange(waits_for_gate_, false)) schedule();
  }

  // Whether so many clients are connected that idle connections have to be closed.
  bool is_port_crowded() const;

  // Stops listening, sends what the session can say at once, and then ends it and the connection.
  void hang_up();

  // Closes the connection, without another byte, once the work at hand is done.
  void abort();

  const std::shared_ptr<Caller>& caller() const { return caller_; }
  const Timeouts& timeouts() const { return thread_.timeouts_; }

  // How long a caller may keep the connection without using it: less when others may need it.
  std::chrono::milliseconds idle_time() const;

  // Positions in the output: how much the session has given, and how much has reached the peer.
  uint64_t bytes_queued() const { return bytes_sent_ + unsent_.size(); }
  uint64_t bytes_delivered() const { return bytes_sent_ - socket_.undelivered(); }

  void act() override;

 private:
  enum class State {
    kOpening,    // until the version of HTTP is known
    kServing,    // a session is at work
    kFlushing,   // the last bytes are being sent
    kLingering,  // input is thrown away, lest a reset destroy what the peer has not read yet
    kAborted,
    kClosed,
  };

  void read();
  void decrypt(ByteView bytes);
  void deliver(ByteView bytes);
  void write();
  bool produce();
  void send(ByteView bytes);
  size_t send_some(ByteView bytes);
  void wind_down();
  void await_input();
  bool count_memory();
  void close();

  IoThread& thread_;
  const Socket socket_;
  const std::shared_ptr<Caller> caller_;
  std::unique_ptr<SocketWatch> watch_;
  std::unique_ptr<TlsStream> tls_;
  std::unique_ptr<Session> session_;
  Timer patience_;  // ends every state but serving
  Timer lookout_;   // notices a peer that leaves while nothing is being read
  State state_ = State::kOpening;
  bool scheduled_ = false;
  bool hanging_up_ = false;
  bool waits_for_gate_ = false;
  Bytes first_bytes_;
  ByteQueue unsent_;
  uint64_t bytes_sent_ = 0;
  uint64_t bytes_sent_at_pause_ = 0;
};

}  // namespace kelbrant::edge
