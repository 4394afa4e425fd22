// What models have answered lately, by what they were asked. A stage runs again when others have
// written what it should have asked about, and after a part of it has failed. Whatever it then asks
// in the same words is not paid for again, nor what other turns of the group have asked.
//
// A replay, a wipe and another configuration of the models bring new answers. So does a new leader,
// as another may have wiped the group meanwhile.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/recent_map.h"
#include "base/threads/mutex.h"
#include "enrich/transitions.h"
#include "exec/engine.h"
#include "graph/types.h"
#include "inference/role_registry.h"

namespace kelbrant::enrich {

// Holds the latest 4,000. Any thread may use it.
class Answered {
 public:
  Answered(const exec::Engine& engine, const inference::SharedRoleRegistry& roles)
      : engine_(engine), roles_(roles) {}

  std::optional<std::string> find(const pb::EnrichCheckpoint& turn, std::string_view question);
  void add(const pb::EnrichCheckpoint& turn, std::string_view question, std::string answer);

 private:
  graph::Uuid16 key(const pb::EnrichCheckpoint& turn, std::string_view question) const;

  const exec::Engine& engine_;
  const inference::SharedRoleRegistry& roles_;
  Mutex mutex_;
  RecentMap<graph::Uuid16, std::string> answers_ GUARDED_BY(mutex_){4000};
};

}  // namespace kelbrant::enrich
