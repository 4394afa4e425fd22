// What the commands of `kelbrant admin` print about a node's answer.

#pragma once

#include <string>
#include <string_view>

#include "wire/pb/admin.h"
#include "wire/status.h"

namespace kelbrant::cli {

// `target` is what was wiped, as in "group \"acme\"".
std::string wipe_report(std::string_view target, const pb::WipeNamespaceResponse& reply);
std::string merge_report(const pb::MergeEntitiesResponse& reply);

// A code in words.
std::string_view description_of(wire::StatusCode code);

}  // namespace kelbrant::cli
