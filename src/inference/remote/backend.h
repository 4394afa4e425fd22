// Backends for models on other servers, in any of the supported APIs.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "inference/model/profile.h"

namespace kelbrant::inference {

// Fails for a profile that could never work: no key where one is named or needed, no usable URL, a
// kind that is no remote one. Calls that name no role count for `role`.
Result<std::shared_ptr<InferenceBackend>> build_remote_backend(
    InferenceProfile profile, std::optional<PipelineRole> role = std::nullopt);

// The base URL of profiles that name none; empty for kinds that have no default server.
std::string_view default_base_url(BackendKind kind);

// Reads an API key from an environment variable, whose name must end in "_API_KEY" or "_APIKEY":
// otherwise anybody who may configure models could have any secret of the node sent to their own
// server. Empty if there is none.
bool names_api_key(std::string_view variable);
std::string api_key_in(const std::string& variable);

}  // namespace kelbrant::inference
