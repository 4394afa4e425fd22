#include "meta/llm_config.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "base/hash/blake3.h"
#include "base/text/hex.h"
#include "graph/rows.h"
#include "wire/pb/projections.h"

namespace kelbrant::meta {
namespace {

constexpr std::string_view kDigestContext = "kelbrant.llm_config.digest.v1";

template <typename Config>
constexpr StateTag kTagOf = StateTag::kLlmConfig;
template <>
constexpr StateTag kTagOf<pb::PromptOverrides> = StateTag::kPromptOverrides;

template <typename Config>
Result<std::optional<Config>> read(Txn& txn, const Store& store) {
  auto config = TRY(graph::get_record<Config>(txn, m_state(store), m_state_key(kTagOf<Config>)));
  if (!config) TRY(require_all_rows(txn, store));
  return config;
}

template <typename Config, typename Change>
Result<VersionConflict> change(Txn& txn, const Store& store, uint64_t base_version,
                               const Change& apply) {
  Config config = TRY(read<Config>(txn, store)).value_or(Config());
  if (base_version != 0 && base_version != config.version) {
    return pb::Conflict{.current_version = config.version};
  }
  apply(config);
  ++config.version;
  TRY(put_record(txn, store, m_state_key(kTagOf<Config>), config));
  return std::nullopt;
}

// Null if there is none.
template <typename Record>
Record* find_by_id(std::vector<Record>& records, const std::string& id) {
  const auto found = std::ranges::find(records, id, &Record::id);
  return found == records.end() ? nullptr : &*found;
}

}  // namespace

Result<std::optional<pb::LlmConfig>> read_llm_config(Txn& txn, const Store& store) {
  return read<pb::LlmConfig>(txn, store);
}

Result<std::optional<pb::PromptOverrides>> read_prompt_overrides(Txn& txn, const Store& store) {
  return read<pb::PromptOverrides>(txn, store);
}

Result<uint64_t> read_llm_config_version(Txn& txn, const Store& store) {
  const auto row = TRY(txn.find(m_state(store), m_state_key(StateTag::kLlmConfig)));
  return row ? TRY(wire::decode<pb::LlmConfigVersionProjection>(*row)).version : 0;
}

Result<std::optional<std::string>> read_llm_config_digest(Txn& txn, const Store& store) {
  const auto row = TRY(txn.find(m_state(store), m_state_key(StateTag::kLlmConfig)));
  return row.transform([](ByteView bytes) {
    return to_hex(as_view(Blake3().update(kDigestContext).update(bytes).finalize()));
  });
}

Result<VersionConflict> apply_upsert_provider(Txn& txn, const Store& store,
                                              const pb::UpsertProvider& command) {
  return change<pb::LlmConfig>(txn, store, command.base_version, [&](pb::LlmConfig& config) {
    pb::Provider provider = command.provider.value_or(pb::Provider());
    if (command.key_action == pb::KeyAction::kSet) {
      config.sealed_keys.insert_or_assign(provider.id, command.sealed_api_key);
    } else if (command.key_action == pb::KeyAction::kClear) {
      config.sealed_keys.erase(std::string_view(provider.id));
    }
    provider.has_key = config.sealed_keys.contains(provider.id);
    pb::Provider* const stored = find_by_id(config.providers, provider.id);
    if (!stored) {
      config.providers.push_back(std::move(provider));
      return;
    }
    // Only a sync changes the catalog.
    provider.catalog = std::move(stored->catalog);
    provider.catalog_synced_at_us = stored->catalog_synced_at_us;
    *stored = std::move(provider);
  });
}

Result<VersionConflict> apply_remove_provider(Txn& txn, const Store& store,
                                              const pb::RemoveProvider& command) {
  return change<pb::LlmConfig>(txn, store, command.base_version, [&](pb::LlmConfig& config) {
    const std::string& id = command.provider_id;
    std::erase_if(config.providers,
                  [&](const pb::Provider& provider) { return provider.id == id; });
    std::erase_if(config.assignments,
                  [&](const pb::RoleAssignment& role) { return role.provider_id == id; });
    config.sealed_keys.erase(std::string_view(id));
    if (config.embedder && config.embedder->provider_id == id) {
      config.embedder.reset();
      config.last_dim = command.last_dim;
    }
  });
}

Result<VersionConflict> apply_set_provider_catalog(Txn& txn, const Store& store,
                                                   const pb::SetProviderCatalog& command) {
  return change<pb::LlmConfig>(txn, store, command.base_version, [&](pb::LlmConfig& config) {
    pb::Provider* const provider = find_by_id(config.providers, command.provider_id);
    if (!provider) return;
    std::vector<pb::CatalogModel> known = std::exchange(provider->catalog, command.catalog);
    for (pb::CatalogModel& model : provider->catalog) {
      if (const pb::CatalogModel* before = find_by_id(known, model.id)) {
        model.allowed = before->allowed;
      }
    }
    provider->catalog_synced_at_us = command.synced_at_us;
  });
}

Result<VersionConflict> apply_set_model_allowed(Txn& txn, const Store& store,
                                                const pb::SetModelAllowed& command) {
  return change<pb::LlmConfig>(txn, store, command.base_version, [&](pb::LlmConfig& config) {
    pb::Provider* const provider = find_by_id(config.providers, command.provider_id);
    if (!provider) return;
    if (pb::CatalogModel* model = find_by_id(provider->catalog, command.model_id)) {
      model->allowed = command.allowed;
    } else {
      provider->catalog.push_back({.id = command.model_id, .allowed = command.allowed});
    }
  });
}

Result<VersionConflict> apply_assign_role(Txn& txn, const Store& store,
                                          const pb::AssignRole& command) {
  return change<pb::LlmConfig>(txn, store, command.base_version, [&](pb::LlmConfig& config) {
    pb::RoleAssignment assignment{.role = command.role,
                                  .provider_id = command.provider_id,
                                  .model_id = command.model_id,
                                  .weight = command.weight};
    auto& all = config.assignments;
    if (command.additive) {
      const auto same = std::ranges::find_if(all, [&](const pb::RoleAssignment& other) {
        return other.role == command.role && other.provider_id == command.provider_id;
      });
      if (same != all.end()) {
        *same = std::move(assignment);
        return;
      }
    } else {
      std::erase_if(all, [&](const auto& other) { return other.role == command.role; });
    }
    all.push_back(std::move(assignment));
  });
}

Result<VersionConflict> apply_clear_role(Txn& txn, const Store& store,
                                         const pb::ClearRole& command) {
  return change<pb::LlmConfig>(txn, store, command.base_version, [&](pb::LlmConfig& config) {
    std::erase_if(config.assignments, [&](const pb::RoleAssignment& assignment) {
      return assignment.role == command.role &&
             (command.provider_id.empty() || assignment.provider_id == command.provider_id);
    });
  });
}

Result<VersionConflict> apply_set_embedder(Txn& txn, const Store& store,
                                           const pb::SetEmbedder& command) {
  return change<pb::LlmConfig>(txn, store, command.base_version, [&](pb::LlmConfig& config) {
    config.embedder = command.embedder.value_or(pb::EmbedderConfig());
    config.last_dim = command.last_dim;
    if (command.reembed && !config.reembed_in_progress) ++config.reembed_epoch;
    config.reembed_in_progress = command.reembed;
  });
}

Result<VersionConflict> apply_set_chatgpt_tokens(Txn& txn, const Store& store,
                                                 const pb::SetChatGptTokens& command) {
  return change<pb::LlmConfig>(txn, store, command.base_version, [&](pb::LlmConfig& config) {
    const bool signed_in = !command.sealed_tokens.empty();
    if (signed_in) {
      config.sealed_keys.insert_or_assign(command.provider_id, command.sealed_tokens);
    } else {
      config.sealed_keys.erase(std::string_view(command.provider_id));
    }
    if (pb::Provider* provider = find_by_id(config.providers, command.provider_id)) {
      provider->has_key = signed_in;
      provider->chatgpt_email = command.email;
      provider->chatgpt_plan = command.plan;
    }
  });
}

Result<VersionConflict> apply_set_prompt_override(Txn& txn, const Store& store,
                                                  const pb::SetPromptOverride& command) {
  return change<pb::PromptOverrides>(
      txn, store, command.base_config_version, [&](pb::PromptOverrides& overrides) {
        std::erase_if(overrides.entries, [&](const pb::PromptOverrideEntry& entry) {
          return entry.role == command.role && entry.base_version == command.base_version;
        });
        overrides.entries.push_back({.role = command.role,
                                     .base_version = command.base_version,
                                     .source = command.source,
                                     .revision = command.revision,
                                     .updated_at_us = command.updated_at_us});
        std::ranges::sort(overrides.entries, {}, [](const pb::PromptOverrideEntry& entry) {
          return std::tie(entry.role, entry.base_version);
        });
      });
}

Result<VersionConflict> apply_clear_prompt_override(Txn& txn, const Store& store,
                                                    const pb::ClearPromptOverride& command) {
  return change<pb::PromptOverrides>(
      txn, store, command.base_config_version, [&](pb::PromptOverrides& overrides) {
        // Its revision stays: the next override must not pass for this one.
        for (pb::PromptOverrideEntry& entry : overrides.entries) {
          if (entry.role != command.role || entry.base_version != command.base_version) continue;
          entry.source.clear();
          entry.updated_at_us = 0;
        }
      });
}

}  // namespace kelbrant::meta
