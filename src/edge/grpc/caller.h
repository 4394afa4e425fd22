// One connection as its calls see it: who is at the other end, and how much they may hold together.
// The calls keep it alive, since a handler may outlive the connection.

#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <utility>

#include "base/ledger.h"
#include "edge/call.h"
#include "edge/grpc/dispatcher.h"
#include "edge/runtime/event_loop.h"
#include "edge/runtime/quota.h"

namespace kelbrant::edge {

inline constexpr size_t kMaxCallsPerConnection = 1024;

// What a call may send before anybody reads it.
inline constexpr size_t kCallWindow = (64 << 10) - 1;

inline constexpr size_t kMaxAtGate = 1 << 20;

// The account of those who make a connection's calls, and what these have in their buffers: the
// bytes of requests that are not read yet, and of answers that are not sent yet; and what the
// connection has in its own.
struct Tab {
  Tab(Traffic traffic, const std::string& payer, const Dispatcher& dispatcher)
      : traffic(traffic),
        payer(payer),
        account(dispatcher.ledger(traffic)->account(payer)),
        call_threads(dispatcher.call_threads(traffic)->account(payer)),
        stream_threads(dispatcher.stream_threads(traffic)->account(payer)),
        second_tries(dispatcher.second_tries()->account(payer)),
        buffers(account, kWeight) {}

  // More than that of scripts and requests, so that small calls still get through. But with much
  // more than these, one caller could leave others no room for a large request.
  static constexpr uint64_t kWeight = 3;
  // For answers that tell what has been done: whoever gets none may repeat it.
  static constexpr uint64_t kWeightOfDone = 4;
  // For what belongs to no call: a connection without room for it is closed, with all its calls.
  static constexpr uint64_t kWeightOfConnection = 5;

  const Traffic traffic;
  const std::string payer;
  const std::shared_ptr<Account> account;
  const std::shared_ptr<Account> call_threads;  // see `ThreadClaim`
  const std::shared_ptr<Account> stream_threads;
  const std::shared_ptr<Account> second_tries;
  Holding buffers;
  size_t calls = 0;

  // Counts `bytes` where so far `counted` were. Takes nothing if it returns false.
  bool recount(size_t& counted, size_t bytes, uint64_t weight = kWeight);
};

struct Caller {
  Caller(EventLoop& loop, Dispatcher& dispatcher, JobBatch& jobs)
      : loop(loop), dispatcher(dispatcher), jobs(jobs) {}

  EventLoop& loop;
  Dispatcher& dispatcher;
  JobBatch& jobs;
  Peer peer;

  const EventLoop::Waker waker{loop.waker()};

  uint64_t received = 0;  // bytes of requests

  // Bytes of requests that the gate has not let pass yet. Beyond `kMaxAtGate` the connection is not
  // read: the gate needs none of them.
  size_t at_gate = 0;

  // A call counts here for as long as it is worked on, even if it was reset long before.
  Quota working{loop, kMaxCallsPerConnection};

  // Of gates: before one has let a call pass, nobody knows who pays for it.
  const std::shared_ptr<Account> gate_threads{
      dispatcher.call_threads(Traffic::kNewcomers)->account()};

  // One for most connections; a proxy's has many. A call counts in its tab for as long as it uses
  // it.
  std::list<Tab> tabs;
  Tab& open_tab(Traffic traffic, const std::string& payer);

  // Whose the connection is, as far as anybody knows: that of the last call which the gate let
  // pass, and at first a newcomer's. It has what belongs to no call, and calls until they have
  // passed.
  Tab& own_tab();
  void set_own_tab(Tab& tab);

  // Counts what the connection itself has in its buffers. False if that is more than it may have.
  bool buffer(size_t bytes);

 private:
  Tab* own_tab_ = nullptr;
  size_t buffered_ = 0;
};

}  // namespace kelbrant::edge
