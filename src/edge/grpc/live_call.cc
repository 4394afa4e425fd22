#include "edge/grpc/live_call.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "base/threads/computing_turn.h"

namespace kelbrant::edge {
namespace {

// Small replies queue up to this size whatever their number, or each would cost a thread switch.
constexpr size_t kAlwaysRoomBytes = 64 << 10;

}  // namespace

bool LiveCall::sleep_for(std::chrono::nanoseconds duration) {
  const Instant start = now();
  const Instant end = start + std::min(duration, Instant::max() - start);
  ComputingTurn::pass_on();
  MutexLock lock(mutex_);
  while (!cancelled_ && changed_.wait_until(mutex_, end)) {
  }
  return !cancelled_;
}

std::stop_token LiveCall::stop_token() {
  MutexLock lock(mutex_);
  if (!stop_.stop_possible()) {
    stop_ = std::stop_source();
    if (cancelled_) stop_.request_stop();
  }
  return stop_.get_token();
}

Result<std::optional<Bytes>> LiveCall::read() {
  memory_->begin_message(0);
  MutexLock lock(mutex_);
  while (!status_ && !inbox_.ready()) {
    ++readers_;
    notify();
    ComputingTurn::pass_on();
    changed_.wait(mutex_);
    --readers_;
  }
  if (status_) return fail(ended_error());
  Result<std::optional<Bytes>> message = inbox_.take();
  ++taken_;
  if (may_begin_anew_ && message && *message) request_ = **message;
  memory_->begin_message(lent_.load(std::memory_order_relaxed));
  if (!message) settle(message.error());
  if (route_.streams_requests()) notify();
  return message;
}

Result<> LiveCall::keep(uint64_t bytes) {
  if (memory_->keep(bytes)) return {};
  return fail(resource_exhausted(kTooMuchHeld));
}

bool LiveCall::begin_anew() {
  MutexLock lock(mutex_);
  return lacks_room_ = std::exchange(may_begin_anew_, false);
}

void LiveCall::send_headers() {
  MutexLock lock(mutex_);
  if (status_) return;
  headers_due_ = true;
  notify();
}

Result<> LiveCall::write(Bytes reply) {
  MutexLock lock(mutex_);
  while (!status_ && !has_room() && !EventLoop::on_any_loop()) {
    ComputingTurn::pass_on();
    changed_.wait(mutex_);
  }
  TRY(check_writable(reply));
  queue(std::move(reply));
  return {};
}

Offer LiveCall::try_write(Bytes reply) {
  MutexLock lock(mutex_);
  if (!check_writable(reply)) return Offer::kClosed;
  if (!has_room()) return Offer::kFull;
  queue(std::move(reply));
  return Offer::kTaken;
}

bool LiveCall::has_room() const {
  return queued_ < route_.options.queued_replies || outbox_.size() < kAlwaysRoomBytes;
}

Result<> LiveCall::check_writable(const Bytes& reply) {
  if (!status_ && reply.size() > route_.options.max_reply_bytes) {
    settle(resource_exhausted(fmt::format("Sent message larger than max ({} vs. {})", reply.size(),
                                          route_.options.max_reply_bytes)));
  }
  if (status_) return fail(ended_error());
  return {};
}

void LiveCall::queue(Bytes reply) {
  outbox_.push_message(0, std::move(reply));
  ++queued_;
  headers_due_ = true;
  // The headers of a call with a single reply are sent with that reply and the status.
  if (route_.streams_replies()) notify();
}

void LiveCall::finish(Status status) {
  MutexLock lock(mutex_);
  settle(std::move(status));
}

std::shared_ptr<RawCall> LiveCall::hold() {
  MutexLock lock(mutex_);
  ++holds_;
  return {this, [owner = owner_.shared_from_this()](LiveCall* call) { call->drop_hold(); }};
}

void LiveCall::drop_hold() {
  MutexLock lock(mutex_);
  if (--holds_ == 0 && !working_) end_work();
}

void LiveCall::receive(ByteView body) {
  MutexLock lock(mutex_);
  inbox_.append(body);
}

void LiveCall::end_requests() {
  MutexLock lock(mutex_);
  inbox_.end();
}

void LiveCall::begin_work() {
  MutexLock lock(mutex_);
  working_ = true;
}

void LiveCall::repeat(std::shared_ptr<Account> account) {
  account_ = std::move(account);
  memory_.emplace(*this);
  MutexLock lock(mutex_);
  lacks_room_ = false;
  inbox_.put_back(std::exchange(request_, {}));
}

LiveCall::News LiveCall::poll(Outbox* collect_into) {
  News news;
  bool unblocks = false;
  {
    MutexLock lock(mutex_);
    owner_woken_ = false;
    if (collect_into != nullptr && queued_ > 0) {
      unblocks = !status_ && !has_room();
      collect_into->splice(outbox_);
      queued_ = 0;
    }
    news = {.intake = {.unread = inbox_.unread() + request_.size(),
                       .assembling = inbox_.assembling(),
                       .taken = taken_,
                       .ready = inbox_.ready(),
                       .awaited = readers_ > 0,
                       .broken = inbox_.error().has_value(),
                       .partial = inbox_.partial()},
            .working = working_,
            .owed = holds_ > 0 && !route_.streams_replies(),
            .lacks_room = lacks_room_,
            .headers_due = headers_due_,
            .finished = status_.has_value()};
    if (collect_into != nullptr) news.end = status_;
  }
  if (unblocks || (news.intake.awaited && news.intake.ready)) changed_.notify_all();
  return news;
}

void LiveCall::cancel(Status status) {
  std::stop_source stop(std::nostopstate);
  {
    MutexLock lock(mutex_);
    if (status_ && !working_ && holds_ == 0) return;
    cancelled_ = true;
    if (!status_) {
      outbox_ = {};
      queued_ = 0;
      settle(std::move(status));
    }
    stop = stop_;
  }
  changed_.notify_all();
  stop.request_stop();
}

void LiveCall::end_gate(Result<> verdict) {
  MutexLock lock(mutex_);
  working_ = false;
  if (!verdict) settle(std::move(verdict).error());
  notify();
}

void LiveCall::end_handler(Result<> outcome) {
  MutexLock lock(mutex_);
  working_ = false;
  if (lacks_room_ && !status_) {
    memory_->release();
    return notify();
  }
  if (!outcome) settle(std::move(outcome).error());
  if (holds_ == 0) return end_work();
  if (route_.streams_replies()) {
    memory_->release();
    headers_due_ = true;
  }
  notify();
}

// Neither the handler nor anybody else has the call any more.
void LiveCall::end_work() {
  memory_->release();
  if (!status_) {
    const bool lacks_reply = !route_.streams_replies() && !headers_due_;
    settle(lacks_reply ? internal("The call was not answered.") : Status());
  }
  notify();
}

Status LiveCall::ended_error() const {
  return status_->code == StatusCode::kOk ? Status{StatusCode::kCancelled, "The call has ended."}
                                          : *status_;
}

void LiveCall::settle(Status status) {
  if (status_) return;
  status_ = std::move(status);
  inbox_.discard();
  Bytes().swap(request_);
  changed_.notify_all();
  notify();
}

void LiveCall::notify() {
  if (!std::exchange(owner_woken_, true)) loop_.wake(owner_.shared_from_this());
}

}  // namespace kelbrant::edge
