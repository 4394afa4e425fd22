// A configured provider as the inference layer needs it.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "authz/keys/meta_keyring_sealer.h"
#include "inference/model/profile.h"
#include "wire/pb/llm_config.h"

namespace kelbrant::service {

// The first with this id, or null.
const pb::Provider* find_provider(const pb::LlmConfig& config, std::string_view id);
const pb::CatalogModel* find_model(const pb::Provider& provider, std::string_view id);

// The dimension of the stored vectors: that of the embedder, or else of the last embedder whose
// dimension was known. 0 if there was none.
uint32_t stored_dim(const pb::LlmConfig& config);

// The URL of the provider's API; nothing if its kind needs a configured URL and it has none.
std::optional<std::string> effective_base_url(const pb::Provider& provider);

// A server that would be sent the stored API key after this change, but is not now.
std::optional<std::string> new_key_receiver(const pb::Provider& stored,
                                            const pb::Provider& changed);

// Extra JSON members for its chat requests. What cannot be read is logged and left out.
std::string provider_extra_body(const pb::Provider& provider);

// The API key: that of the environment variable it names, if set on this node, or else the stored
// one. Empty for a subscription, as no other server may see the tokens that are stored for it.
std::string resolve_provider_key(const authz::MetaKeyringSealer* sealer,
                                 const pb::Provider& provider, const pb::LlmConfig& config);

// Nothing if no backend serves its kind.
std::optional<inference::InferenceProfile> build_profile(const pb::Provider& provider,
                                                         std::string_view model_id,
                                                         std::string api_key,
                                                         bool is_embedding_model);

}  // namespace kelbrant::service
