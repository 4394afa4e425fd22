// The models of other servers, in any of their dialects.

#pragma once

#include <memory>
#include <optional>

#include "inference/model/profile.h"

namespace kelbrant::inference {

// Fails for a profile that could never work: no key where one is named or needed, no usable URL, a
// kind that is no remote one. Calls that name no role count for `role`.
Result<std::shared_ptr<InferenceBackend>> build_remote_backend(
    InferenceProfile profile, std::optional<PipelineRole> role = std::nullopt);

}  // namespace kelbrant::inference
