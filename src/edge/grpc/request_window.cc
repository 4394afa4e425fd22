#include "edge/grpc/request_window.h"

#include <algorithm>
#include <utility>

namespace kelbrant::edge {
namespace {

// Keeps a long upload flowing over a link with some delay.
constexpr size_t kReadAhead = 1 << 20;

// Beyond this, the calls of a connection read no more ahead.
constexpr size_t kMuchBuffered = 16 << 20;

}  // namespace

void RequestWindow::on_received(size_t bytes) {
  received_ += bytes;
  room_ -= std::min(room_, bytes);
}

void RequestWindow::update(const LiveCall::Intake& intake, bool wanted) {
  const bool served = intake.awaited && intake.taken != taken_at_loan_;
  if (loan_ && (served || !(loan_->is_granted() || wanted))) loan_.reset();

  if (read_ahead_ == 0 && intake.awaited && received_ > kCallWindow &&
      tab_->buffers.held() < kMuchBuffered && tab_->buffers.take(kReadAhead)) {
    read_ahead_ = kReadAhead;
  }

  // To announce a message is not enough for a loan: the caller must be sending it.
  const size_t window = kCallWindow + read_ahead_;
  if (!loan_ && wanted && intake.assembling > window && intake.unread >= kCallWindow / 2) {
    message_size_ = intake.assembling;
    taken_at_loan_ = intake.taken;
    loan_.emplace(tab_->account, loan_size(), [this] { loop_.wake(owner_.shared_from_this()); });
  }

  const size_t capacity = window + (loan_ && loan_->is_granted() ? message_size_ : 0);
  room_ = intake.broken ? 0 : capacity - std::min(capacity, intake.unread);

  // A single message is complete only when the body has ended, which HTTP/1.1 must read on to see.
  if (room_ == 0 && !intake.ready && intake.assembling == 0) room_ = 1;
}

// A loan that is larger than any share waits until nobody else holds anything, and on a busy node
// that may never come. But a shard stands still until its nodes have taken each other's entries.
uint64_t RequestWindow::loan_size() const {
  const uint64_t size = (1 + kDecodedTimes) * message_size_;
  if (tab_->traffic != Traffic::kReplication) return size;
  return std::min(size, tab_->account->ledger().size() / 4);
}

void RequestWindow::close() {
  loan_.reset();
  if (read_ahead_ > 0) tab_->buffers.give_back(std::exchange(read_ahead_, 0));
  room_ = 0;
}

}  // namespace kelbrant::edge
