// Lets the large requests of one connection arrive one after another. They share one wire, so
// together they take no less time; but the first is served while the next arrives, and fewer
// megabytes compete for the processor's cache.
//
// Nobody waits longer than `patience`: on a slow link, or behind a caller that stalls, all go at
// once.

#pragma once

#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

#include "edge/runtime/event_loop.h"

namespace kelbrant::edge {

class UploadTurns {
 public:
  class Upload {
   public:
    virtual void on_turn() = 0;

   protected:
    ~Upload() = default;
  };

  UploadTurns(EventLoop& loop, std::chrono::milliseconds patience)
      : patience_(patience), timer_(loop, [this] { let_all_go(); }) {}

  // False if the upload has to wait for `on_turn`.
  bool ask(Upload& upload) {
    if (current_ == nullptr) current_ = &upload;
    if (current_ == &upload) return true;
    if (std::ranges::find(waiting_, &upload) == waiting_.end()) waiting_.push_back(&upload);
    if (!timer_.is_set()) timer_.set(now() + patience_);
    return false;
  }

  // Passes the turn on, if the upload has it.
  void finish(Upload& upload) {
    if (current_ != &upload) return;
    current_ = nullptr;
    if (waiting_.empty()) return;
    current_ = waiting_.front();
    waiting_.erase(waiting_.begin());
    if (waiting_.empty()) timer_.clear();
    current_->on_turn();
  }

  // For an upload that is about to be destroyed. It calls nobody.
  void forget(Upload& upload) {
    std::erase(waiting_, &upload);
    if (current_ == &upload) current_ = nullptr;
  }

 private:
  void let_all_go() {
    current_ = nullptr;
    for (Upload* upload : std::exchange(waiting_, {})) upload->on_turn();
  }

  const std::chrono::milliseconds patience_;
  Timer timer_;
  Upload* current_ = nullptr;
  std::vector<Upload*> waiting_;
};

}  // namespace kelbrant::edge
