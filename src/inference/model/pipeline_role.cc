#include "inference/model/pipeline_role.h"

#include <array>

#include <fmt/core.h>

#include "base/text/text.h"

namespace kelbrant::inference {
namespace {

struct Names {
  std::string_view canonical;
  std::string_view debug;
};

// In the order of the kinds.
constexpr std::array<Names, 10> kNames{{
    {"extractor", "Extractor"},
    {"reflexion", "Reflexion"},
    {"resolver", "Resolver"},
    {"summarizer", "Summarizer"},
    {"temporal", "Temporal"},
    {"invalidator", "Invalidator"},
    {"embedder", "Embedder"},
    {"reranker", "Reranker"},
    {"dreamer", "Dreamer"},
    {"reviewer:", "Reviewer"},
}};

const Names& names_of(PipelineRole::Kind kind) { return kNames[static_cast<size_t>(kind)]; }

}  // namespace

std::string PipelineRole::canonical_name() const {
  return std::string(names_of(kind_).canonical) + reviewer_id_;
}

std::string PipelineRole::debug_name() const {
  const std::string_view name = names_of(kind_).debug;
  if (kind_ != kReviewer) return std::string(name);
  return fmt::format("{}({})", name, quoted_text(reviewer_id_));
}

std::optional<PipelineRole> pipeline_role_from_canonical(std::string_view name) {
  const std::string_view reviewer = names_of(PipelineRole::kReviewer).canonical;
  if (name.starts_with(reviewer)) {
    if (name == reviewer) return std::nullopt;
    return PipelineRole::reviewer(std::string(name.substr(reviewer.size())));
  }
  for (size_t kind = 0; kind < kNames.size(); ++kind) {
    if (kNames[kind].canonical == name) return static_cast<PipelineRole::Kind>(kind);
  }
  return std::nullopt;
}

}  // namespace kelbrant::inference
