#include "edge/transport/connection.h"

#include <chrono>
#include <utility>

#include "edge/transport/http1.h"
#include "edge/transport/http2.h"

namespace kelbrant::edge {
namespace {

using Event = SocketWatch::Event;

// Short, because a ping or a small reply cannot overtake what has been produced.
constexpr size_t kWriteSize = 128 << 10;

// After this much the other connections of the thread have their turn.
constexpr size_t kTurnBytes = 512 << 10;

constexpr std::chrono::milliseconds kLookoutInterval(250);

}  // namespace

Connection::Connection(IoThread& thread, Socket socket)
    : thread_(thread),
      socket_(std::move(socket)),
      caller_(std::make_shared<Caller>(thread.loop_, thread.dispatcher_, *thread.jobs_)),
      patience_(thread.loop_, [this] { abort(); }),
      lookout_(thread.loop_, [this] { socket_.peer_has_left() ? abort() : schedule(); }) {}

void Connection::start() {
  auto watch = SocketWatch::create(thread_.loop_, socket_, [this](Event event) {
    if (event == Event::kReadable) read();
    schedule();
  });
  if (thread_.tls_ != nullptr) tls_ = thread_.tls_->accept();
  if (!watch || (thread_.tls_ != nullptr && !tls_)) return abort();
  watch_ = std::move(*watch);
  patience_.set(now() + timeouts().opening);
  schedule();
}

void Connection::schedule() {
  if (!std::exchange(scheduled_, true)) thread_.loop_.wake(shared_from_this());
}

void Connection::abort() {
  if (state_ != State::kClosed) state_ = State::kAborted;
  schedule();
}

void Connection::act() {
  scheduled_ = false;
  if (state_ < State::kLingering) write();
  if (state_ < State::kAborted) await_input();
  if (state_ == State::kAborted) close();
}

void Connection::read() {
  const std::optional<size_t> size = socket_.receive(thread_.received_);
  if (!size) return abort();
  if (*size == 0 || state_ > State::kServing || input_ended_) return;
  const ByteView bytes(thread_.received_.data(), *size);
  tls_ ? decrypt(bytes) : deliver(bytes);
}

void Connection::decrypt(ByteView bytes) {
  input_ended_ = !tls_->decrypt(bytes, thread_.decrypted_, [this](ByteView plain) {
    if (state_ == State::kOpening && first_bytes_.empty()) caller_->peer = tls_->peer();
    deliver(plain);
  });
}

void Connection::deliver(ByteView bytes) {
  if (state_ == State::kServing) return session_->receive(bytes);
  if (state_ != State::kOpening) return;
  first_bytes_.append(bytes);
  if (first_bytes_.starts_with(kHttp2Preface)) {
    session_ = make_http2_session(*this);
  } else if (!kHttp2Preface.starts_with(first_bytes_)) {
    session_ = make_http1_session(*this);
  } else {
    return;
  }
  state_ = State::kServing;
  patience_.clear();
  session_->receive(std::exchange(first_bytes_, {}));
}

void Connection::write() {
  if (!watch_->awaits(Event::kWritable)) {
    if (!unsent_.empty()) unsent_.pop(send_some(unsent_.view()));
    bool more = true;
    while (more && unsent_.empty() && state_ <= State::kServing) {
      if (bytes_sent_ - bytes_sent_at_pause_ >= kTurnBytes) break;
      more = produce();
    }
    if (!unsent_.empty() || (more && state_ <= State::kServing)) {
      bytes_sent_at_pause_ = bytes_sent_;
      watch_->await(Event::kWritable);
    }
  }
  if (state_ <= State::kServing && (input_ended_ || (session_ && session_->finished()))) {
    wind_down();
  }
  if (state_ == State::kFlushing && unsent_.empty()) {
    socket_.end_output();
    state_ = State::kLingering;
  }
}

// Sends one portion of output; true if there may be more.
bool Connection::produce() {
  Bytes& plain = thread_.produced_;
  plain.clear();
  if (session_) session_->produce(plain, kWriteSize);
  if (!tls_) {
    send(plain);
  } else if (Bytes& records = thread_.encrypted_; tls_->encrypt(plain, records)) {
    send(records);
  } else {
    abort();
  }
  return plain.size() >= kWriteSize;
}

void Connection::send(ByteView bytes) {
  if (bytes.empty()) return;
  if (unsent_.empty()) bytes.remove_prefix(send_some(bytes));
  unsent_.push(bytes);
}

size_t Connection::send_some(ByteView bytes) {
  const std::optional<size_t> size = socket_.send(bytes);
  if (!size) abort();
  bytes_sent_ += size.value_or(0);
  return size.value_or(0);
}

void Connection::wind_down() {
  state_ = State::kFlushing;
  session_.reset();
  patience_.set(now() + timeouts().opening);
  if (tls_) {
    tls_->say_goodbye(thread_.encrypted_);
    send(thread_.encrypted_);
  }
  if (!unsent_.empty()) watch_->await(Event::kWritable);
}

void Connection::await_input() {
  if (!session_ || session_->wants_input()) {
    watch_->await(Event::kReadable);
  } else if (!lookout_.is_set()) {
    lookout_.set(now() + kLookoutInterval);
  }
}

void Connection::close() {
  state_ = State::kClosed;
  patience_.clear();
  lookout_.clear();
  session_.reset();
  watch_.reset();
  thread_.connections_.erase(std::static_pointer_cast<Connection>(shared_from_this()));
}

}  // namespace kelbrant::edge
