// Backends for models that run on this machine's processor. They embed and rank; none of them
// chats.

#pragma once

#include <memory>
#include <optional>

#include "inference/model/profile.h"

namespace kelbrant::inference {

// The profile's `base_url` is the folder with the model, which is loaded unless somebody has it
// loaded already. Calls count for `role`.
Result<std::shared_ptr<InferenceBackend>> build_local_backend(
    InferenceProfile profile, const std::optional<PipelineRole>& role);

}  // namespace kelbrant::inference
