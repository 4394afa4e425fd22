// A meta group whose commands are applied at once, for services and workers that change the
// cluster's state.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "meta/meta_group.h"
#include "meta/testing/test_state.h"

namespace kelbrant::meta {

class TestMetaGroup final : public MetaProposer {
 public:
  raft::Outcome<pb::MetaReply> propose_with_reply(const pb::MetaCommand& command) override {
    const MutexLock lock(mutex_);
    if (failure_) return fail(raft::Failure{*failure_});
    return state.apply(command);
  }

  raft::Outcome<> catch_up() override {
    const MutexLock lock(mutex_);
    if (const auto command = std::exchange(missed_, std::nullopt)) state.apply(*command);
    return {};
  }

  // Commits it through another node: this one has it from the next `catch_up` on.
  void miss(pb::MetaCommand command) {
    const MutexLock lock(mutex_);
    missed_ = std::move(command);
  }

  // Fails all later proposals.
  void fail_with(std::optional<std::string> failure) {
    const MutexLock lock(mutex_);
    failure_ = std::move(failure);
  }

  // What services are given. The group outlives it.
  std::shared_ptr<MetaGroup> handle() {
    return std::make_shared<MetaGroup>(std::shared_ptr<MetaProposer>(std::shared_ptr<void>(), this),
                                       state.store.shared());
  }

  TestState state;

 private:
  Mutex mutex_;
  std::optional<pb::MetaCommand> missed_ GUARDED_BY(mutex_);
  std::optional<std::string> failure_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::meta
