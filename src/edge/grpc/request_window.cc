#include "edge/grpc/request_window.h"

#include <algorithm>

namespace kelbrant::edge {
namespace {

// Keeps a long upload flowing over a link with some delay.
constexpr size_t kReadAhead = 1 << 20;

}  // namespace

void RequestWindow::on_received(size_t bytes) {
  received_ += bytes;
  room_ -= std::min(room_, bytes);
}

void RequestWindow::update(const LiveCall::Intake& intake, bool wanted) {
  if (loan_of_port_.held() > 0 && intake.taken != taken_at_loan_) return_loan();

  if (intake.awaited && received_ > kCallWindow && read_ahead_.held() == 0 &&
      !read_ahead_.acquire(kReadAhead)) {
    read_ahead_.withdraw();
  }

  // To announce a message is not enough for a loan: the caller must be sending it.
  const size_t window = kCallWindow + read_ahead_.held();
  const bool needs_loan = wanted && loan_of_port_.held() == 0 && intake.assembling > window &&
                          intake.unread >= kCallWindow / 2;
  if (!needs_loan) {
    replies_read_.withdraw();
    if (loan_of_port_.held() == 0) return_loan();
  } else if (!replies_read_.acquire(0)) {
    return_loan();
  } else if ((loan_.held() > 0 || loan_.acquire(intake.assembling)) &&
             loan_of_port_.acquire(intake.assembling)) {
    taken_at_loan_ = intake.taken;
  }

  const size_t capacity = window + loan_of_port_.held();
  room_ = intake.broken ? 0 : capacity - std::min(capacity, intake.unread);

  // A single message is complete only when the body has ended, which HTTP/1.1 must read on to see.
  if (room_ == 0 && !intake.ready && intake.assembling == 0) room_ = 1;
}

void RequestWindow::return_loan() {
  loan_.release();
  loan_of_port_.release();
}

void RequestWindow::close() {
  read_ahead_.release();
  return_loan();
  replies_read_.release();
  room_ = 0;
}

}  // namespace kelbrant::edge
