// A meta group whose commands are applied at once, for the methods that change the cluster's state.

#pragma once

#include <memory>
#include <optional>
#include <string>

#include "meta/meta_group.h"
#include "meta/testing/test_state.h"

namespace kelbrant::service {

class TestMetaGroup final : public meta::MetaProposer {
 public:
  raft::Outcome<pb::MetaReply> propose_with_reply(const pb::MetaCommand& command) override {
    if (failure) return fail(raft::Failure{*failure});
    const MutexLock lock(mutex_);
    return state.apply(command);
  }

  // What methods are given. The group outlives it.
  std::shared_ptr<meta::MetaGroup> handle() {
    return std::make_shared<meta::MetaGroup>(
        std::shared_ptr<meta::MetaProposer>(std::shared_ptr<void>(), this), state.store.shared());
  }

  meta::TestState state;
  std::optional<std::string> failure;  // of all proposals to come

 private:
  Mutex mutex_;
};

}  // namespace kelbrant::service
