// On whose behalf a model is called. Each role can have a model of its own, and its own line in the
// usage figures.

#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace kelbrant::inference {

class PipelineRole {
 public:
  enum class Kind : uint8_t {
    kExtractor,
    kReflexion,
    kResolver,
    kSummarizer,
    kTemporal,
    kInvalidator,
    kEmbedder,
    kReranker,
    kDreamer,
    kReviewer,
  };
  using enum Kind;

  // Any but a reviewer, which has an id.
  PipelineRole(Kind kind) : kind_(kind) {}
  static PipelineRole reviewer(std::string id) {
    PipelineRole role(kReviewer);
    role.reviewer_id_ = std::move(id);
    return role;
  }

  Kind kind() const { return kind_; }

  std::string canonical_name() const;  // "extractor", "reviewer:tone"
  std::string debug_name() const;      // `Extractor`, `Reviewer("tone")`

  auto operator<=>(const PipelineRole&) const = default;

 private:
  Kind kind_;
  std::string reviewer_id_;
};

// Nothing unless it is a canonical name to the letter.
std::optional<PipelineRole> pipeline_role_from_canonical(std::string_view name);

}  // namespace kelbrant::inference
