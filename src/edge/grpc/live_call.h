// The state of a call that its handler shares with the I/O thread. The handler uses it as a
// `RawCall`; the rest is for the call's `Exchange`, which is woken whenever `poll` has news.

#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <optional>
#include <stop_token>

#include "base/threads/mutex.h"
#include "edge/call.h"
#include "edge/grpc/http.h"
#include "edge/grpc/inbox.h"
#include "edge/grpc/outbox.h"
#include "edge/grpc/request_memory.h"
#include "edge/routes.h"
#include "edge/runtime/event_loop.h"

namespace kelbrant::edge {

// For those who are refused what they would take on their account.
inline constexpr const char* kTooMuchHeld =
    "Your calls need too much memory: ask for less, read their answers, or make fewer at a time.";

class LiveCall final : public RawCall {
 public:
  // The state of the requests.
  struct Intake {
    size_t unread = 0;
    size_t assembling = 0;  // see `Inbox`
    uint64_t taken = 0;     // messages that the handler has read
    bool ready = false;     // a read would not wait
    bool awaited = false;   // the handler is waiting in a read
    bool broken = false;    // the next read fails
    bool partial = false;   // see `Inbox`
  };

  struct News {
    Intake intake;
    bool working = false;       // a gate or a handler has the call
    bool owed = false;          // others owe its one reply
    bool lacks_room = false;    // its handler is to be called again once it can have more memory
    bool headers_due = false;   // the handler wants the response to begin
    bool finished = false;      // the status is settled
    std::optional<Status> end;  // the status, once all replies before it were collected
  };

  // `owner` is the exchange that holds this object.
  LiveCall(const EventLoop::Waker& loop, Actor& owner, const RequestHead& head, const Peer& peer,
           const Route& route, Inbox::Rules rules)
      : loop_(loop),
        owner_(owner),
        head_(head),
        peer_(peer),
        route_(route),
        memory_(std::in_place, *this),
        inbox_(rules) {}

  std::string_view path() const override { return head_.path; }
  const Metadata& metadata() const override { return head_.headers; }
  const Peer& peer() const override { return peer_; }
  bool cancelled() const override { return cancelled_; }
  bool sleep_for(std::chrono::nanoseconds duration) override;
  std::stop_token stop_token() override;
  const std::shared_ptr<Account>& account() const override { return account_; }
  Result<> keep(uint64_t bytes) override;
  bool begin_anew() override;
  Result<std::optional<Bytes>> read() override;
  wire::MemoryBudget& request_memory() override { return *memory_; }
  void send_headers() override;
  Result<> write(Bytes reply) override;
  Offer try_write(Bytes reply) override;
  void finish(Status status) override;
  std::shared_ptr<RawCall> hold() override;

  // For the I/O thread. `open` comes before the handler.
  void open(const std::shared_ptr<Account>& account) { account_ = account; }
  void lend(uint64_t bytes) { lent_.store(bytes, std::memory_order_relaxed); }
  void receive(ByteView body);
  void end_requests();
  void begin_work();
  // For a call that lacks room: has its request once more, and memory on this account.
  void repeat(std::shared_ptr<Account> account);
  News poll(Outbox* collect_into);

  // Tells the handler to stop. If the call has no final status yet, it gets this one, and queued
  // replies are dropped.
  void cancel(Status status);

  // For the thread that ran the gate or the handler.
  void end_gate(Result<> verdict);
  void end_handler(Result<> outcome);

 private:
  bool has_room() const REQUIRES(mutex_);
  Result<> check_writable(const Bytes& reply) REQUIRES(mutex_);
  void queue(Bytes reply) REQUIRES(mutex_);
  Status ended_error() const REQUIRES(mutex_);
  void settle(Status status) REQUIRES(mutex_);
  void drop_hold();
  void end_work() REQUIRES(mutex_);
  void notify() REQUIRES(mutex_);

  const EventLoop::Waker& loop_;
  Actor& owner_;
  const RequestHead& head_;
  const Peer& peer_;
  // A held call may outlive the route, so once the status is settled, only a running handler may
  // use it.
  const Route& route_;
  std::shared_ptr<Account> account_;
  std::optional<RequestMemory> memory_;  // made anew with the call
  std::atomic<uint64_t> lent_ = 0;       // for decoding the next message
  std::atomic<bool> cancelled_ = false;

  Mutex mutex_;  // lock order: before the loop's mutex
  CondVar changed_;
  Inbox inbox_ GUARDED_BY(mutex_);
  uint64_t taken_ GUARDED_BY(mutex_) = 0;
  size_t readers_ GUARDED_BY(mutex_) = 0;
  Outbox outbox_ GUARDED_BY(mutex_);
  size_t queued_ GUARDED_BY(mutex_) = 0;
  size_t holds_ GUARDED_BY(mutex_) = 0;
  bool working_ GUARDED_BY(mutex_) = false;
  bool headers_due_ GUARDED_BY(mutex_) = false;
  Bytes request_ GUARDED_BY(mutex_);  // of a method that may begin anew
  bool lacks_room_ GUARDED_BY(mutex_) = false;
  bool may_begin_anew_ GUARDED_BY(mutex_) = route_.options.may_begin_anew;
  bool owner_woken_ GUARDED_BY(mutex_) = false;
  std::optional<Status> status_ GUARDED_BY(mutex_);
  std::stop_source stop_ GUARDED_BY(mutex_){std::nostopstate};
};

}  // namespace kelbrant::edge
