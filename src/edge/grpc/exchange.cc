#include "edge/grpc/exchange.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "base/threads/computing_turn.h"
#include "base/threads/wait_order.h"

namespace kelbrant::edge {
namespace {

// Backpressure: while this much waits to be sent, replies stay in the handler's queue and block it.
constexpr size_t kEnoughBody = 64 << 10;

constexpr std::chrono::seconds kLeaseInterval{1};

// How often calls look whether the port is open.
constexpr std::chrono::milliseconds kOpeningInterval{20};

// How long others wait at most before they begin anew, too.
constexpr std::chrono::seconds kBeginning{3};

// In the time that a caller may stall (`Timeouts::opening`), at least so much of his request has to
// arrive, or of the answer to be read.
constexpr uint64_t kLeastProgress = 16 << 10;

// A message that does not go on may be queued behind others of its connection, as long as these
// bring at least so much in that time, and no more in all than can be ahead of it.
constexpr uint64_t kBulk = 128 << 10;
constexpr uint64_t kMostAhead = 128 << 20;

// For scripts, which may have written.
constexpr const char* kNoRoomForAnswer =
    "The script may have been carried out, but there is no room for its answer: read the others.";

}  // namespace

std::shared_ptr<Exchange> Exchange::open(std::shared_ptr<Caller> caller, RequestHead request,
                                         Carrier& carrier) {
  auto exchange = std::make_shared<Exchange>(std::move(caller), std::move(request), carrier);
  exchange->schedule();
  if (!exchange->response_.call_dialect()) {
    exchange->call_.finish(Status());
  } else if (exchange->request_.too_large) {
    exchange->call_.finish(resource_exhausted(
        fmt::format("Request headers larger than max ({})", kMaxRequestHeaderBytes)));
  } else {
    exchange->gate_ = exchange->caller_->dispatcher.gate_for(exchange->request_.path);
    exchange->start_deadline();
  }
  return exchange;
}

Exchange::Exchange(std::shared_ptr<Caller> caller, RequestHead&& request, Carrier& carrier)
    : caller_(std::move(caller)),
      request_(std::move(request)),
      carrier_(&carrier),
      response_(request_, caller_->dispatcher.origins()),
      target_(caller_->dispatcher.find(request_.path)),
      call_(caller_->waker, *this, request_, caller_->peer, *target_.route, inbox_rules()),
      tab_(&caller_->own_tab()),
      window_(caller_->loop, *this),
      thread_(*caller_, *this),
      deadline_(caller_->loop, [this] { expire(); }),
      opening_watch_(caller_->loop, [this] { schedule(); }),
      lease_watch_(caller_->loop, [this] { check_lease(); }),
      progress_watch_(caller_->loop, [this] { on_watch_end(); }),
      reading_watch_(caller_->loop, [this] { on_reading_watch_end(); }),
      beginning_watch_(caller_->loop, [this] { beginning_.reset(); }) {
  ++tab_->calls;
}

Inbox::Rules Exchange::inbox_rules() const {
  return {
      .max_message_bytes = target_.route->options.max_request_bytes,
      .single = !streams_requests(),
      .may_pause = target_.route->options.may_pause,
      .encoding_named = request_.headers.text("grpc-encoding").value_or("identity") != "identity",
      .base64 = response_.call_dialect() == Dialect::kWebText};
}

void Exchange::start_deadline() {
  const auto timeout = parse_timeout(request_.headers.text("grpc-timeout").value_or(""));
  if (!timeout) return;
  start_ + *timeout <= now() ? expire() : deadline_.set(start_ + *timeout);
}

void Exchange::expire() { call_.cancel(deadline_exceeded("Deadline Exceeded")); }

// Ends calls whose requests stall, unless the caller has to wait for room or for the gate.
void Exchange::watch_progress(const LiveCall::Intake& intake) {
  if (!intake.partial || !admitted() || room() == 0) return progress_watch_.clear();
  if (progress_watch_.is_set()) return;
  progress_at_ = caller_->received;
  start_progress_watch();
}

void Exchange::start_progress_watch() {
  watched_from_ = caller_->received;
  received_ = 0;
  progress_watch_.set(now() + caller_->dispatcher.stall_time());
}

void Exchange::on_watch_end() {
  const uint64_t received = caller_->received;
  const bool may_be_queued = target_.route->options.may_pause &&
                             received - watched_from_ >= kBulk &&
                             received - progress_at_ <= kMostAhead;
  stalled_ = received_ < kLeastProgress && !may_be_queued;
  if (!stalled_) return start_progress_watch();
  call_.cancel(deadline_exceeded("The request message has stalled."));
  schedule();
}

// Ends calls whose answer is not read, if others need what that takes. Most streams may pause.
void Exchange::watch_reading() {
  const bool is_large = body_size() >= kEnoughBody && !target_.route->streams_replies();
  const bool may_pause = target_.route->options.may_pause && !is_large;
  if (may_pause || body_size() == 0) return reading_watch_.clear();
  if (reading_watch_.is_set()) return;
  sent_ = 0;
  reading_watch_.set(now() + caller_->dispatcher.stall_time());
}

void Exchange::on_reading_watch_end() {
  const bool is_needed =
      !target_.route->options.may_pause || (tab_ && tab_->account->ledger().is_crowded());
  if (body_size() > 0 && sent_ < kLeastProgress && is_needed) return carrier_->on_unread();
  watch_reading();
}

// Checks the lease on a worker thread, since that may read from the disk.
class Exchange::LeaseCheck final : public Job {
 public:
  explicit LeaseCheck(std::shared_ptr<Exchange> exchange) : exchange_(std::move(exchange)) {}

  void run() override {
    EventLoop& loop = exchange_->caller_->loop;
    auto outcome = exchange_->call_.attachment<Lease>()->check();
    loop.post([exchange = std::move(exchange_), outcome = std::move(outcome)] {
      exchange->on_lease_checked(outcome);
    });
  }

 private:
  std::shared_ptr<Exchange> exchange_;
};

void Exchange::check_lease() {
  caller_->jobs.add(
      std::make_shared<LeaseCheck>(std::static_pointer_cast<Exchange>(shared_from_this())));
}

void Exchange::on_lease_checked(const Result<>& outcome) {
  if (carrier_ == nullptr) return;
  outcome ? lease_watch_.set(now() + kLeaseInterval) : call_.cancel(outcome.error());
}

void Exchange::receive(ByteView body) {
  progress_at_ = caller_->received += body.size();
  received_ += body.size();
  if (!admitted()) {
    at_gate_ += body.size();
    caller_->at_gate += body.size();
  }
  window_.on_received(body.size());
  call_.receive(body);
  schedule();
}

void Exchange::end_request() {
  call_.end_requests();
  schedule();
}

void Exchange::take_body(size_t count, Bytes& out) {
  const bool had_enough = body_size() >= kEnoughBody;
  response_.body().take(count, out);
  sent_ += count;
  buffer(buffered_ - std::min(buffered_, count));
  if (had_enough && body_size() < kEnoughBody && !response_.ended()) schedule();
}

void Exchange::detach() {
  carrier_ = nullptr;
  deadline_.clear();
  opening_watch_.clear();
  lease_watch_.clear();
  progress_watch_.clear();
  reading_watch_.clear();
  leave_gate();
  window_.close();
  buffer(0);
  if (tab_) --std::exchange(tab_, nullptr)->calls;
  if (!thread_.granted()) thread_.release();
  response_.body() = {};
  call_.cancel(Status{StatusCode::kCancelled, "Cancelled"});
}

void Exchange::schedule() {
  if (!std::exchange(scheduled_, true)) caller_->loop.wake(shared_from_this());
}

void Exchange::act() {
  scheduled_ = false;
  Outbox replies;
  const bool collects = carrier_ != nullptr && !response_.ended() && body_size() < kEnoughBody;
  LiveCall::News news;
  do {
    news = call_.poll(collects ? &replies : nullptr);
  } while (advance(news));
  if (carrier_ == nullptr) return;

  if (news.finished) {
    leave_gate();
    window_.close();
    opening_watch_.clear();
    lease_watch_.clear();
    progress_watch_.clear();
  } else if (admitted()) {
    // A call over HTTP/1.1 is alone on its connection, so it takes no loan from others. And only by
    // reading on does the port notice that its caller has gone.
    const bool takes_ahead = !streams_requests() || !request_.over_http2;
    window_.update(news.intake, takes_ahead || news.intake.awaited);
    call_.lend(window_.lent());
    watch_progress(news.intake);
  }
  unread_ = news.finished ? 0 : std::min(news.intake.unread, kCallWindow);
  if (!buffer(unread_ + body_size())) call_.cancel(resource_exhausted(kTooMuchHeld));
  if (collects) respond(news, replies);
  watch_reading();
  carrier_->on_progress();
}

// Counts what the call has in its buffers. False if that is more than its caller may have.
bool Exchange::buffer(size_t bytes, uint64_t weight) {
  return !tab_ || tab_->recount(buffered_, bytes, weight);
}

// Takes the call to its next stage if it is ready for it. True if `call_` already has news again.
bool Exchange::advance(const LiveCall::News& news) {
  if (news.working) return false;
  if (news.owed) {
    thread_.leave();
    return false;
  }
  if (thread_.granted() || news.finished) thread_.release();
  if (news.finished) {
    beginning_watch_.clear();
    beginning_.reset();
    second_try_.reset();
    return false;
  }
  if (news.lacks_room) return begin_anew();
  if (stage_ == Stage::kNew && gate_ != nullptr) {
    hand_over(Stage::kAtGate, caller_->gate_threads);
    return false;
  }
  if (stage_ == Stage::kHandled) return false;
  return (stage_ == Stage::kAdmitted || admit()) ? start_handler(news.intake) : true;
}

// From here on the call is on its payer's account. False if it was refused.
bool Exchange::admit() {
  const Route& route = *target_.route;
  if (route.options.admits) {
    if (Result<> verdict = route.options.admits(call_); !verdict) {
      call_.finish(std::move(verdict).error());
      return false;
    }
  }
  const Payer* const payer = call_.attachment<Payer>();
  buffer(0);
  --tab_->calls;
  tab_ = &caller_->open_tab(route.options.traffic, payer ? payer->name : "");
  if (route.options.traffic != Traffic::kStrangers) caller_->set_own_tab(*tab_);
  call_.open(tab_->account);
  window_.open(*tab_);
  leave_gate();
  stage_ = Stage::kAdmitted;
  return true;
}

void Exchange::leave_gate() { caller_->at_gate -= std::exchange(at_gate_, 0); }

// Waits for its turn to begin anew. True once it does.
bool Exchange::begin_anew() {
  const auto go_on = [this] { caller_->waker.wake(shared_from_this()); };
  if (!second_try_) second_try_.emplace(tab_->second_tries, 1, go_on);
  if (!second_try_->is_granted()) return false;
  if (!beginning_) beginning_.emplace(caller_->dispatcher.beginning()->account(), 1, go_on);
  if (!beginning_->is_granted()) return false;
  beginning_watch_.set(now() + kBeginning);
  call_.repeat(std::make_shared<Ledger>(tab_->account->ledger().size())->account());
  stage_ = Stage::kAdmitted;
  return true;
}

bool Exchange::start_handler(const LiveCall::Intake& intake) {
  const Route& route = *target_.route;
  if (!route.handler) {
    call_.finish(unimplemented(""));
    return true;
  }
  if (!route.streams_requests()) {
    if (!intake.ready) return false;
    if (intake.broken) return !call_.read().has_value();
  }
  if (!route.options.may_block && caller_->dispatcher.is_open_for(route)) {
    stage_ = Stage::kHandled;
    call_.begin_work();
    run();
    return true;
  }
  if (route.kind == CallKind::kUnary) {
    hand_over(Stage::kHandled, tab_->call_threads);
    return false;
  }
  if (call_.attachment<Lease>()) lease_watch_.set(now() + kLeaseInterval);
  hand_over(Stage::kHandled, tab_->stream_threads);
  // Streams may stay open for as long as their callers like, so others do not wait for them.
  if (!thread_.is_in_line()) return false;
  call_.finish(resource_exhausted("Too many open streams."));
  return true;
}

// Has a worker thread take the call to this stage, once the port is open and there is one for it.
// Others wait for whoever has begun anew, so there is always one for him.
void Exchange::hand_over(Stage stage, const std::shared_ptr<Account>& threads) {
  if (!caller_->dispatcher.is_open_for(*target_.route)) {
    return opening_watch_.set(now() + kOpeningInterval);
  }
  if (!second_try_ && !thread_.ask(threads)) return;
  stage_ = stage;
  call_.begin_work();
  caller_->jobs.add(std::shared_ptr<Job>(shared_from_this(), static_cast<Job*>(this)));
}

// Runs the gate or the handler, often on a worker thread. `stage_` does not change meanwhile.
void Exchange::run() {
  if (stage_ == Stage::kAtGate) {
    return call_.end_gate(call_.cancelled() ? Result<>() : gate_->admit(call_));
  }
  std::optional<ComputingTurn> turn;
  std::optional<WaitOrder::Inside> asked;
  if (target_.route->options.may_block) {
    if (!turn_) turn_ = call_.account()->computing().take();
    if (!turn_) return await_turn();
    turn.emplace(std::move(turn_));
    if (target_.route->options.traffic == Traffic::kForwarded) asked.emplace(Wait::kOtherNode);
  }
  Result<> outcome = call_.cancelled() ? Result<>() : target_.route->handler(call_);
  turn.reset();  // it belongs to the account, which the call may change from here on
  call_.end_handler(std::move(outcome));
}

// Meanwhile the call needs no thread, but keeps its claim to one. So it never has the turn while it
// waits for a thread, which may be that of a call that waits for the turn.
void Exchange::await_turn() {
  const auto self = std::static_pointer_cast<Exchange>(shared_from_this());
  call_.account()->computing().wait("new", [self](Slots::Slot turn) {
    self->turn_ = std::move(turn);
    self->caller_->dispatcher.workers().submit({std::shared_ptr<Job>(self, self.get())});
  });
}

void Exchange::respond(const LiveCall::News& news, Outbox& replies) {
  if (!news.headers_due && !news.end) return;
  if (!response_.begun() && !request_.too_large) {
    caller_->dispatcher.record(target_, request_.path, now() - start_);
  }
  std::optional<Status> end = news.end;
  const bool may_be_done = target_.route->options.may_begin_anew;
  const uint64_t weight = may_be_done ? Tab::kWeightOfDone : Tab::kWeight;
  if (!buffer(unread_ + body_size() + replies.size(), weight)) {
    end = resource_exhausted(may_be_done ? kNoRoomForAnswer : kTooMuchHeld);
    replies = {};
    call_.cancel(*end);
  }
  response_.extend(replies, end);
}

}  // namespace kelbrant::edge
