// Reviews: what a model, or a client, says about a session or an episode from one perspective. A
// reviewer is such a perspective; it is known to this node until the process ends.

#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/threads/mutex.h"
#include "enrich/error.h"
#include "enrich/stages/json_parts.h"
#include "exec/write/changes.h"
#include "graph/types.h"
#include "inference/model/backend.h"
#include "inference/role_registry.h"
#include "wire/pb/admin.h"
#include "wire/pb/memory.h"

namespace kelbrant::enrich {

// Whether a reviewer is for sessions of this group with `size` bytes of text.
bool applies(const pb::Applicability& applicability, std::string_view group_id, uint64_t size);

// Any thread may use it.
class ReviewerRegistry {
 public:
  // Replaces a reviewer with the same id. All reviewers returned have an applicability.
  void register_reviewer(pb::Reviewer reviewer) EXCLUDES(mutex_);

  // By id.
  std::vector<pb::Reviewer> list() const EXCLUDES(mutex_);
  std::optional<pb::Reviewer> get(std::string_view id) const EXCLUDES(mutex_);

  // Grows with every registration.
  uint64_t revision() const { return revision_; }

  // The reviewers that enrichment asks about a session of this group with `size` bytes of text.
  // Nobody reviews one without any.
  std::vector<pb::Reviewer> applicable(std::string_view group_id, uint64_t size) const
      EXCLUDES(mutex_);

 private:
  mutable Mutex mutex_;
  std::map<std::string, pb::Reviewer, std::less<>> reviewers_ GUARDED_BY(mutex_);
  std::atomic<uint64_t> revision_ = 0;
};

// The turns of a session that models may see, each with its speaker: "ada: Hello". The newest
// 64,000 characters count. Empty if there is nothing to read.
Result<std::string> session_subject_text(const graph::Store& store, uint32_t shard,
                                         const graph::Uuid16& session, std::string_view group_id);

// The model that is assigned to "reviewer:<id>", or else that of the reviewer's own profile.
Result<inference::InferenceProfile> resolve_reviewer_role(inference::RoleRegistry roles,
                                                          const pb::Reviewer& reviewer);

inference::ChatRequest review_request(const pb::Reviewer& reviewer,
                                      const inference::InferenceProfile& profile,
                                      std::string_view subject_text);

// A reviewer has one review of a subject: reviewing it again replaces that.
graph::Uuid16 review_uuid(const graph::Uuid16& subject, std::string_view reviewer_id);

// A review that is ready to be written.
struct ReviewPlan {
  graph::Uuid16 subject_uuid;
  std::string reviewer_id;
  std::string display_name;
  std::string perspective;
  std::string content;
  std::optional<std::string> structured;  // JSON
  std::string profile_id;
  std::string model_id;
  std::string prompt_version;
  std::string group_id;
  PackedVector embedding;
  int64_t origin_source_class = std::to_underlying(pb::SourceClass::kLlm);
  std::string origin_actor_id;  // "reviewer:<id>"
  bool link_subject = true;     // if the subject is a node

  static constexpr std::string_view kName = "ReviewPlan";
  static constexpr auto fields() {
    using inference::field;
    return std::tuple(
        field("subject_uuid", &ReviewPlan::subject_uuid),
        field("reviewer_id", &ReviewPlan::reviewer_id),
        field("display_name", &ReviewPlan::display_name),
        field("perspective", &ReviewPlan::perspective), field("content", &ReviewPlan::content),
        field("structured", &ReviewPlan::structured), field("profile_id", &ReviewPlan::profile_id),
        field("model_id", &ReviewPlan::model_id),
        field("prompt_version", &ReviewPlan::prompt_version),
        field("group_id", &ReviewPlan::group_id), field("embedding", &ReviewPlan::embedding),
        field("origin_source_class", &ReviewPlan::origin_source_class),
        field("origin_actor_id", &ReviewPlan::origin_actor_id),
        field("link_subject", &ReviewPlan::link_subject));
  }
};

// What `profile` answered to `review_request`.
ReviewPlan plan_review(const pb::Reviewer& reviewer, const inference::InferenceProfile& profile,
                       const graph::Uuid16& subject, std::string group_id, std::string content,
                       inference::Embedding embedding);

Result<> add_review(exec::Batch& batch, const ReviewPlan& plan);

// Adds a review that came with its episode. One reviewer may attach several.
Result<> add_attached_review(exec::GraphChanges& changes, const graph::Uuid16& episode,
                             const pb::AttachedReview& review);

}  // namespace kelbrant::enrich
