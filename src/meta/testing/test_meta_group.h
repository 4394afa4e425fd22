// A meta group whose commands are applied at once, for services and workers that change the
// cluster's state.

#pragma once

#include <memory>
#include <optional>
#include <string>

#include "meta/meta_group.h"
#include "meta/testing/test_state.h"

namespace kelbrant::meta {

class TestMetaGroup final : public MetaProposer {
 public:
  raft::Outcome<pb::MetaReply> propose_with_reply(const pb::MetaCommand& command) override {
    const MutexLock lock(mutex_);
    if (failure) return fail(raft::Failure{*failure});
    return state.apply(command);
  }

  // What services are given. The group outlives it.
  std::shared_ptr<MetaGroup> handle() {
    return std::make_shared<MetaGroup>(std::shared_ptr<MetaProposer>(std::shared_ptr<void>(), this),
                                       state.store.shared());
  }

  TestState state;
  std::optional<std::string> failure;  // of all proposals to come

 private:
  Mutex mutex_;
};

}  // namespace kelbrant::meta
