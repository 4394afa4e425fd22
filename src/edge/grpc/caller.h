// One connection as its calls see it: who is at the other end, and how much they may hold together.
// The calls keep it alive, since a handler may outlive the connection.

#pragma once

#include <cstddef>
#include <cstdint>

#include "edge/call.h"
#include "edge/grpc/dispatcher.h"
#include "edge/grpc/request_memory.h"
#include "edge/runtime/event_loop.h"
#include "edge/runtime/quota.h"

namespace kelbrant::edge {

inline constexpr size_t kMaxCallsPerConnection = 1024;

// The unread request bytes of a connection are limited to 128 MiB, in three parts: a window that
// every call has, more for some streams that are being read, and loans for large messages.
inline constexpr size_t kCallWindow = (64 << 10) - 1;
inline constexpr size_t kReadAheadBytes = 16 << 20;
inline constexpr size_t kLargeMessageBytes = 48 << 20;
inline constexpr size_t kMaxUnreadBytes = 128 << 20;
static_assert(kMaxCallsPerConnection * kCallWindow + kReadAheadBytes + kLargeMessageBytes <=
              kMaxUnreadBytes);

// A caller that leaves this much of its replies unread cannot send another large request.
inline constexpr size_t kMaxUnsentReplyBytes = 128 << 20;

struct Caller {
  EventLoop& loop;
  Dispatcher& dispatcher;
  JobBatch& jobs;
  Peer peer;

  uint64_t received = 0;  // bytes of requests

  // A call counts here until its gate or handler has ended, even if it was reset long before.
  Quota working{loop, kMaxCallsPerConnection};

  // The worker threads that its calls hold, by kind (see `ThreadLimits`).
  Quota call_threads{loop, dispatcher.thread_share()};
  size_t stream_threads = 0;

  Quota read_ahead{loop, kReadAheadBytes};
  Quota large_messages{loop, kLargeMessageBytes};
  Quota unsent_replies{loop, kMaxUnsentReplyBytes};
  MemoryPool decoded{kDecodedBytesPerConnection};
};

}  // namespace kelbrant::edge
