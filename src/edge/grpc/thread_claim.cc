#include "edge/grpc/thread_claim.h"

namespace kelbrant::edge {

ThreadClaim::Answer ThreadClaim::ask(Kind kind) {
  if (working_.held() == 0 && !working_.acquire(1)) return Answer::kWait;
  Dispatcher& port = caller_.dispatcher;
  if (kind == Kind::kStream) {
    if (!port.try_open_stream(caller_.stream_threads)) return Answer::kRefused;
    ++caller_.stream_threads;
  } else {
    if (port.calls_crowded() && !share_.acquire(1)) return Answer::kWait;
    share_.withdraw();
    share_.resize(1);
    port.open_call();
  }
  granted_ = kind;
  return Answer::kGranted;
}

void ThreadClaim::release() {
  if (granted_ == Kind::kStream) {
    --caller_.stream_threads;
    caller_.dispatcher.close_stream();
  } else if (granted_ == Kind::kCall) {
    caller_.dispatcher.close_call();
  }
  granted_.reset();
  share_.release();
  working_.release();
}

}  // namespace kelbrant::edge
