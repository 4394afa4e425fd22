// The prompts that enrichment sends to models: reading, editing and trying them.

#include <algorithm>
#include <chrono>
#include <functional>
#include <limits>
#include <memory>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "base/clock.h"
#include "base/text/text.h"
#include "inference/debug_logged_backend.h"
#include "inference/remote/backend.h"
#include "inference/role_backend.h"
#include "service/configuration/cluster_prompts.h"
#include "service/methods.h"
#include "service/models/model_config.h"
#include "service/models/provider.h"

namespace kelbrant::service {
namespace {

using inference::PipelineRole;
using inference::PromptRegistry;
using inference::PromptRole;

constexpr std::string_view kNoModels = "this node has no LLM configuration (no meta group)";

edge::Result<PromptRole> parse_role(std::string_view name) {
  if (const auto role = PromptRole::from_canonical(name)) return *role;
  return fail(edge::invalid_argument(fmt::format("unknown prompt role {}", quoted_text(name))));
}

pb::PromptInfo info_to_proto(inference::PromptInfo info) {
  constexpr std::string_view kLayers[] = {"default", "folder", "override"};
  return {.role = std::string(info.role.canonical_name()),
          .base_version = std::move(info.base_version),
          .effective_version = std::move(info.effective_version),
          .layer = std::string(kLayers[std::to_underlying(info.layer)]),
          .revision = info.revision,
          .source = std::move(info.source),
          .default_source = std::move(info.default_source)};
}

// Whose model answers such a prompt.
PipelineRole asked_by(PromptRole role) {
  constexpr std::pair<std::string_view, PipelineRole::Kind> kByBeginning[] = {
      {"dream_", PipelineRole::kDreamer},
      {"entity_extraction", PipelineRole::kExtractor},
      {"fact_extraction", PipelineRole::kExtractor},
      {"entity_reflexion", PipelineRole::kReflexion},
      {"entity_resolution", PipelineRole::kResolver},
      {"fact_resolution", PipelineRole::kResolver},
      {"temporal_", PipelineRole::kTemporal},
      {"invalidation", PipelineRole::kInvalidator},
  };
  for (const auto& [beginning, pipeline_role] : kByBeginning) {
    if (role.canonical_name().starts_with(beginning)) return pipeline_role;
  }
  fatal("every prompt has a model that it is for");
}

uint32_t token_count(const std::optional<uint64_t>& count) {
  return static_cast<uint32_t>(
      std::min<uint64_t>(count.value_or(0), std::numeric_limits<uint32_t>::max()));
}

class Prompts {
 public:
  explicit Prompts(const Collaborators& node)
      : registry_(node.prompts),
        cluster_(node.cluster_prompts),
        models_(node.model_config),
        roles_(node.roles),
        debug_log_(node.debug_sink) {}

  edge::Result<pb::ListPromptsResponse> list(const edge::Call&, const pb::ListPromptsRequest&) {
    // Read before the sources: edits name this version, so it must not be newer than the sources.
    pb::ListPromptsResponse response{.version = TRY(cluster_->refresh()).version};
    for (inference::PromptInfo& info : registry_->list()) {
      response.prompts.push_back(info_to_proto(std::move(info)));
    }
    return response;
  }

  edge::Result<pb::GetPromptResponse> get(const edge::Call&, const pb::GetPromptRequest& request) {
    const PromptRole role = TRY(parse_role(request.role));
    const uint64_t version = TRY(cluster_->refresh()).version;
    auto info = registry_->get(role, request.base_version);
    if (!info) {
      return fail(edge::not_found(
          fmt::format("no compiled-in template {}@{}", request.role, request.base_version)));
    }
    auto sample = registry_->sample_render(role, info->effective_version);
    if (!sample) {
      return fail(
          edge::internal(fmt::format("sample render failed: {}", sample.error().message())));
    }
    return pb::GetPromptResponse{.prompt = info_to_proto(std::move(*info)),
                                 .sample_render = std::move(*sample),
                                 .sample_context_json = role.sample_context_pretty(),
                                 .version = version};
  }

  edge::Result<pb::UpdatePromptResponse> update(const edge::Call&,
                                                const pb::UpdatePromptRequest& request) {
    const PromptRole role = TRY(parse_role(request.role));
    if (!registry_->get(role, request.base_version)) {
      return fail(edge::not_found(fmt::format("no compiled-in template {}@{} to override",
                                              request.role, request.base_version)));
    }
    if (const auto valid = PromptRegistry::validate(role, request.source); !valid) {
      return fail(edge::invalid_argument(valid.error().message()));
    }
    uint64_t revision = 0;
    const pb::PromptOverrides changed = TRY(cluster_->change(
        request.base_config_version, [&](const pb::PromptOverrides& stored, uint64_t base_version) {
          revision = 1;
          for (const pb::PromptOverrideEntry& entry : stored.entries) {
            if (entry.role == request.role && entry.base_version == request.base_version) {
              revision = entry.revision + 1;
            }
          }
          return pb::MetaCommand::set_prompt_override({.role = request.role,
                                                       .base_version = request.base_version,
                                                       .source = request.source,
                                                       .revision = revision,
                                                       .updated_at_us = Clock::system().now_us(),
                                                       .base_config_version = base_version});
        }));
    return pb::UpdatePromptResponse{
        .version = changed.version,
        .revision = revision,
        .effective_version = active_version(role, request.base_version)};
  }

  edge::Result<pb::ResetPromptResponse> reset(const edge::Call&,
                                              const pb::ResetPromptRequest& request) {
    const PromptRole role = TRY(parse_role(request.role));
    const pb::PromptOverrides changed =
        TRY(cluster_->propose(pb::MetaCommand::clear_prompt_override(
            {.role = request.role,
             .base_version = request.base_version,
             .base_config_version = request.base_config_version})));
    return pb::ResetPromptResponse{.version = changed.version,
                                   .effective_version = active_version(role, request.base_version)};
  }

  edge::Result<pb::RunPromptResponse> run(edge::Call& call, const pb::RunPromptRequest& request) {
    const PromptRole role = TRY(parse_role(request.role));
    auto rendered = PromptRegistry::validate(role, request.source);
    if (!rendered) {
      return pb::RunPromptResponse{
          .error = fmt::format("template error: {}", rendered.error().message())};
    }
    pb::RunPromptResponse response{.rendered_prompt = std::move(*rendered)};
    const PipelineRole asker = asked_by(role);
    const auto model = request.provider_id.empty() || request.model_id.empty()
                           ? model_of_role(asker, request.role)
                           : model_of_provider(request.provider_id, request.model_id);
    if (!model) {
      response.error = model.error();
      return response;
    }
    const auto start = std::chrono::steady_clock::now();
    auto reply = inference::DebugLoggedBackend(model->backend, debug_log_)
                     .chat(inference::ChatRequest::user_prompt(asker, model->label, "preview",
                                                               response.rendered_prompt),
                           {.stop = call.stop_token(), .urgent = true});
    response.elapsed_ms = std::chrono::duration_cast<std::chrono::milliseconds>(
                              std::chrono::steady_clock::now() - start)
                              .count();
    response.model = model->label;
    if (reply) {
      response.output = std::move(reply->text);
      response.input_tokens = token_count(reply->input_tokens);
      response.output_tokens = token_count(reply->output_tokens);
    } else {
      response.error = reply.error().message();
    }
    return response;
  }

 private:
  struct Model {
    inference::SharedBackend backend;
    std::string label;
  };
  // The error is a text for the operator.
  using FoundModel = kelbrant::Result<Model, std::string>;

  std::string active_version(PromptRole role, std::string_view base_version) const {
    const auto info = registry_->get(role, base_version);
    return info ? info->effective_version : "";
  }

  FoundModel model_of_role(const PipelineRole& asker, std::string_view role) const {
    const inference::RoleRegistry roles = roles_->snapshot();
    auto backend = inference::build_role_backend(roles, asker);
    if (!backend) {
      return fail(
          fmt::format("role {} has no configured model: {}", role, backend.error().message()));
    }
    const auto profile = roles.profile_for(asker);
    return Model{std::move(*backend), profile ? profile->id : "unassigned"};
  }

  // The model need not be in the provider's catalog.
  FoundModel model_of_provider(std::string_view provider_id, std::string_view model_id) const {
    if (!models_->sealer()) return fail(std::string(kNoModels));
    const auto config = models_->read();
    if (!config) return fail(fmt::format("failed to read LLM config: {}", config.error().text));
    const std::string quoted_id = quoted_text(provider_id);
    const pb::Provider* const provider = find_provider(*config, provider_id);
    if (!provider) return fail(fmt::format("unknown provider {} in the LLM config", quoted_id));

    std::string key;
    if (const std::string& variable = provider->api_key_env_ref; !variable.empty()) {
      key = inference::api_key_in(variable);
      if (key.empty()) {
        return fail(
            fmt::format("prompt-test override: env var {} for provider {} is unset or empty",
                        variable, quoted_id));
      }
    } else if (config->sealed_keys.get(provider->id)) {
      return fail(fmt::format(
          "prompt-test override needs an env-ref key for provider {}: its key is sealed "
          "and can't be resolved on this path (set the provider's api key env var)",
          quoted_id));
    }
    const auto profile = build_profile(*provider, model_id, std::move(key), false);
    if (!profile) {
      return fail(fmt::format("provider {} has an unsupported kind for prompt testing", quoted_id));
    }
    auto backend = inference::build_backend(*profile);
    if (!backend) {
      return fail(fmt::format("could not build {}/{}: {}", provider_id, model_id,
                              backend.error().message()));
    }
    return Model{std::move(*backend), fmt::format("{}/{}", provider_id, model_id)};
  }

  const std::shared_ptr<PromptRegistry> registry_;
  const std::shared_ptr<ClusterPrompts> cluster_;
  const std::shared_ptr<const ModelConfig> models_;
  const std::shared_ptr<const inference::SharedRoleRegistry> roles_;
  const std::shared_ptr<DebugSink> debug_log_;
};

}  // namespace

void prompt_methods(const Collaborators& node, edge::Routes& routes) {
  if (!node.cluster_prompts) return;
  const auto prompts = std::make_shared<Prompts>(node);
  routes.add(pb::PromptService::kListPrompts, std::bind_front(&Prompts::list, prompts));
  routes.add(pb::PromptService::kGetPrompt, std::bind_front(&Prompts::get, prompts));
  routes.add(pb::PromptService::kUpdatePrompt, std::bind_front(&Prompts::update, prompts));
  routes.add(pb::PromptService::kResetPrompt, std::bind_front(&Prompts::reset, prompts));
  routes.add(pb::PromptService::kRunPrompt, std::bind_front(&Prompts::run, prompts));
}

}  // namespace kelbrant::service
