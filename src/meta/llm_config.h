// The cluster's configuration of language models and its changes to prompts: one row each, with a
// version that every change raises.
//
// Optimistic concurrency: a change whose base version is not the stored one is refused with the
// stored version, and writes nothing. A base version of 0 is never refused.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "meta/rows.h"
#include "wire/pb/llm_config.h"
#include "wire/pb/prompts.h"

namespace kelbrant::meta {

// Nothing if none was ever stored. Both fail while a snapshot replaces the rows.
Result<std::optional<pb::LlmConfig>> read_llm_config(Txn& txn, const Store& store);
Result<std::optional<pb::PromptOverrides>> read_prompt_overrides(Txn& txn, const Store& store);

// Cheap however many models are configured. 0 if there is no configuration.
Result<uint64_t> read_llm_config_version(Txn& txn, const Store& store);

// Differs after each change. In hexadecimal; nothing if there is no configuration.
Result<std::optional<std::string>> read_llm_config_digest(Txn& txn, const Store& store);

using VersionConflict = std::optional<pb::Conflict>;

Result<VersionConflict> apply_upsert_provider(Txn& txn, const Store& store,
                                              const pb::UpsertProvider& command);
Result<VersionConflict> apply_remove_provider(Txn& txn, const Store& store,
                                              const pb::RemoveProvider& command);
Result<VersionConflict> apply_set_provider_catalog(Txn& txn, const Store& store,
                                                   const pb::SetProviderCatalog& command);
Result<VersionConflict> apply_set_model_allowed(Txn& txn, const Store& store,
                                                const pb::SetModelAllowed& command);
Result<VersionConflict> apply_assign_role(Txn& txn, const Store& store,
                                          const pb::AssignRole& command);
Result<VersionConflict> apply_clear_role(Txn& txn, const Store& store,
                                         const pb::ClearRole& command);
Result<VersionConflict> apply_set_embedder(Txn& txn, const Store& store,
                                           const pb::SetEmbedder& command);
Result<VersionConflict> apply_set_chatgpt_tokens(Txn& txn, const Store& store,
                                                 const pb::SetChatGptTokens& command);
Result<VersionConflict> apply_set_prompt_override(Txn& txn, const Store& store,
                                                  const pb::SetPromptOverride& command);
Result<VersionConflict> apply_clear_prompt_override(Txn& txn, const Store& store,
                                                    const pb::ClearPromptOverride& command);

}  // namespace kelbrant::meta
