// The prompts that the pipeline sends to models. Each is a template with three layers: the one
// compiled in, a file of the node's prompts folder over it, and a cluster-wide override on top.
// What a model answered is stored with the version that was rendered, so every layer has one of its
// own:
//
//   v1            compiled in
//   v1+f3fa41c92  from the folder; the digits are of the file's hash
//   v1+r2         the second edit of the override

#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "inference/prompts/template.h"

namespace kelbrant::inference {

// Which question a prompt puts to the model.
class PromptRole {
 public:
  static constexpr std::array<std::string_view, 17> kNames{
      "dream_consolidation",       "entity_extraction",         "entity_extraction_batch",
      "entity_reflexion_batch",    "entity_reflexion",          "entity_resolution",
      "entity_resolution_batch",   "entity_resolution_flush",   "fact_extraction",
      "fact_extraction_batch",     "fact_resolution",           "temporal_extraction",
      "temporal_extraction_batch", "temporal_extraction_flush", "invalidation",
      "invalidation_batch",        "invalidation_flush"};

  // A name that is no role does not compile. For names from outside there is `from_canonical`.
  consteval PromptRole(std::string_view name) : index_(index_of(name).value()) {}

  static std::optional<PromptRole> from_canonical(std::string_view name) {
    const auto index = index_of(name);
    return index ? std::optional(PromptRole(*index)) : std::nullopt;
  }

  std::string_view canonical_name() const { return kNames[index_]; }

  // The context with which its templates are tested.
  const Json& sample_context() const;
  std::string sample_context_pretty() const;

  auto operator<=>(const PromptRole&) const = default;

 private:
  constexpr explicit PromptRole(uint8_t index) : index_(index) {}

  static constexpr std::optional<uint8_t> index_of(std::string_view name) {
    for (uint8_t index = 0; index < kNames.size(); ++index) {
      if (kNames[index] == name) return index;
    }
    return std::nullopt;
  }

  uint8_t index_;
};

enum class PromptLayer : uint8_t { kDefault, kFolder, kOverride };

struct PromptInfo {
  PromptRole role;
  std::string base_version;
  std::string effective_version;
  PromptLayer layer = PromptLayer::kDefault;
  uint64_t revision = 0;  // of the override; 0 for the other layers
  std::string source;     // of the active layer
  std::string default_source;
};

struct PromptOverride {
  std::string role;
  std::string base_version;
  std::string source;
  uint64_t revision = 0;
};

struct RenderedPrompt {
  std::string text;
  std::string version;  // the effective one
};

class PromptError {
 public:
  explicit PromptError(std::string text) : text_(std::move(text)) {}
  const std::string& message() const { return text_; }
  operator Error() const { return {Error::kInternal, "prompt render failed: " + text_}; }

 private:
  std::string text_;
};

template <typename T>
using PromptResult = kelbrant::Result<T, PromptError>;

// Any thread may use it.
class PromptRegistry {
 public:
  // With the folder that KELBRANT_PROMPTS_DIR names. Files that cannot be used are left out, with a
  // line in the log.
  PromptRegistry();

  // By role and version.
  std::vector<PromptInfo> list() const;
  std::optional<PromptInfo> get(PromptRole role, std::string_view base_version) const;

  // The effective versions, the newest last.
  std::vector<std::string> versions(PromptRole role) const;

  // Nothing if the role has no template.
  std::optional<std::string> newest_version(PromptRole role) const {
    std::vector<std::string> all = versions(role);
    return all.empty() ? std::nullopt : std::optional(std::move(all.back()));
  }

  // The version is a base version or any effective one of it; the active layer is rendered.
  PromptResult<RenderedPrompt> render(PromptRole role, std::string_view version,
                                      const Json& context) const;
  PromptResult<std::string> sample_render(PromptRole role, std::string_view version) const;

  // A source rendered with the role's sample context, or why it cannot be used.
  static PromptResult<std::string> validate(PromptRole role, std::string_view source);

  // Replaces all overrides. One that `validate` refuses is left out, with a line in the log.
  void apply_replicated(const std::vector<PromptOverride>& overrides);

 private:
  struct Layer {
    std::string source;
    std::string version;
    uint64_t revision = 0;
    std::shared_ptr<const Template> compiled;
  };
  // The compiled-in layer, and those over it.
  struct Prompt {
    Layer built_in;
    std::optional<Layer> folder;
    std::optional<Layer> replicated;

    const Layer& active() const { return replicated ? *replicated : folder ? *folder : built_in; }
  };
  using Key = std::pair<PromptRole, std::string>;

  static PromptInfo info_of(const Key& key, const Prompt& prompt);
  void read_folder(const std::string& folder) REQUIRES(mutex_);

  mutable SharedMutex mutex_;
  std::map<Key, Prompt> prompts_ GUARDED_BY(mutex_);
};

// Escapes and wraps text from a pack, so that a model can tell it from its instructions.
std::string render_external_memory(std::string_view cid, std::string_view body, float trust_weight);

}  // namespace kelbrant::inference
