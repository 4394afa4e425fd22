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

// How long the stored vectors are: as those of the embedder, or of the last one that told it. 0 if
// none did.
uint32_t stored_dim(const pb::LlmConfig& config);

// Where to call it; nothing if its kind needs a URL and it has none.
std::optional<std::string> effective_base_url(const pb::Provider& provider);

// A server that would be sent the stored key once the provider is changed, but was not before.
std::optional<std::string> new_key_receiver(const pb::Provider& stored,
                                            const pb::Provider& changed);

// Its further members of chat requests. What cannot be read is logged and left out.
std::string provider_extra_body(const pb::Provider& provider);

// The variable that it names, if that is set on this node, else its stored key. A subscription has
// none: what is stored for it are the tokens of its sign-in, which no other server may see.
std::string resolve_provider_key(const authz::MetaKeyringSealer* sealer,
                                 const pb::Provider& provider, const pb::LlmConfig& config);

// Nothing if no backend serves its kind.
std::optional<inference::InferenceProfile> build_profile(const pb::Provider& provider,
                                                         std::string_view model_id,
                                                         std::string api_key,
                                                         bool is_embedding_model);

}  // namespace kelbrant::service
