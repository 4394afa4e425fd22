// The settings "retrieval.*", which say how searches work.

#pragma once

#include <memory>
#include <vector>

#include "exec/engine.h"
#include "settings/resolver.h"

namespace kelbrant::node {

exec::RetrievalTuning resolve_tuning(const settings::Resolver& settings);

void apply_tuning(const settings::Resolver& settings,
                  const std::vector<std::shared_ptr<exec::Engine>>& engines);

}  // namespace kelbrant::node
