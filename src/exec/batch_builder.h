// A batch builder is a function that reads the store and returns what to commit: a batch, a batch
// and a value for the caller, or an optional batch.
//
//   Result<pb::EffectsBatch>                 build(const storage::Store& store, uint32_t shard)
//   Result<std::pair<pb::EffectsBatch, T>>   build(const storage::Store& store, uint32_t shard)
//   Result<std::optional<pb::EffectsBatch>>  build(const storage::Store& store, uint32_t shard)
//
// The caller of the commit receives the `ApplyReply`, reply and value, or an optional reply.

#pragma once

#include <concepts>
#include <optional>
#include <type_traits>
#include <utility>

#include "exec/error.h"
#include "graph/applied.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

template <typename Built>
struct BuiltReply {
  using Type = std::pair<graph::ApplyReply, typename Built::second_type>;
};
template <>
struct BuiltReply<pb::EffectsBatch> {
  using Type = graph::ApplyReply;
};

template <typename Builder>
concept MayDecline = std::same_as<typename std::invoke_result_t<Builder&>::value_type,
                                  std::optional<pb::EffectsBatch>>;

// Gives `commit` a builder that returns the batch alone, and adds the value to the reply.
template <typename Builder, typename Commit, typename... Args>
auto commit_with_value(Builder& build, Commit&& commit) {
  using Built = typename std::invoke_result_t<Builder&>::value_type;
  using Reply = Result<typename BuiltReply<Built>::Type>;
  if constexpr (std::same_as<Built, pb::EffectsBatch>) {
    return Reply(commit(build));
  } else {
    std::optional<typename Built::second_type> value;
    Result<graph::ApplyReply> reply = commit([&]() -> Result<pb::EffectsBatch> {
      Built built = TRY(build());
      value.emplace(std::move(built.second));
      return std::move(built.first);
    });
    if (!reply) return Reply(fail(std::move(reply).error()));
    return Reply(std::pair(*reply, std::move(*value)));
  }
}

}  // namespace kelbrant::exec
