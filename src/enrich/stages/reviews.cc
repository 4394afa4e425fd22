#include "enrich/stages/reviews.h"

#include <algorithm>
#include <limits>

#include "base/log.h"
#include "base/text/text.h"
#include "enrich/stages/stage.h"
#include "enrich/stages/turn.h"
#include "graph/attributes.h"
#include "graph/builtins/names.h"
#include "graph/identity.h"
#include "graph/queues/sessions.h"
#include "wire/pb/struct.h"

namespace kelbrant::enrich {
namespace {

constexpr std::string_view kReviewTag = "kelbrant.enrich.review.v1";
constexpr size_t kMaxSubjectCharacters = 64'000;

Json to_json(const pb::google::Value& value) {
  const auto& kind = value.kind;
  if (const auto* flag = kind.bool_value()) return *flag;
  if (const auto* number = kind.number_value()) return *number;
  if (const auto* text = kind.string_value()) return *text;
  if (const auto* list = kind.list_value()) {
    Json items = Json::array();
    for (const pb::google::Value& item : list->values) items.push_back(to_json(item));
    return items;
  }
  if (const auto* fields = kind.struct_value()) {
    Json object = Json::object();
    for (const auto& [name, field] : fields->fields) object[name] = to_json(field);
    return object;
  }
  return nullptr;
}

Result<> write_review(exec::GraphChanges& changes, const Uuid16& uuid, const ReviewPlan& plan) {
  auto stored = TRY(changes.node(uuid));
  pb::NodeRecord node =
      stored ? *std::move(stored) : changes.new_node(uuid, graph::labels::kReview);
  node.name = plan.display_name.empty() ? plan.reviewer_id : plan.display_name;
  const auto set = [&](std::string_view name, const std::string& text) {
    if (!text.empty()) node.attributes.insert_or_assign(name, pb::PValue::string_value(text));
  };
  set(graph::kContent, plan.content);
  set(graph::kPerspective, plan.perspective);
  set("reviewer_id", plan.reviewer_id);
  set("structured", plan.structured.value_or(""));
  set("profile_id", plan.profile_id);
  set("model_id", plan.model_id);
  set("prompt_version", plan.prompt_version);
  set("subject_uuid", storage::uuid_text(plan.subject_uuid));
  set(graph::kOriginActor, plan.origin_actor_id);
  node.attributes.insert_or_assign(graph::kOriginClass,
                                   pb::PValue::int_value(plan.origin_source_class));
  TRY(changes.put(std::move(node)));
  TRY(changes.put_vector(graph::kReviewVectors, uuid, plan.embedding.values));

  if (plan.link_subject && TRY(changes.node(plan.subject_uuid))) {
    TRY(changes.put_link("kelbrant.enrich.reviews.v1", changes.etype_id(graph::etypes::kReviews),
                         uuid, plan.subject_uuid));
  }
  return {};
}

// For a caller who would not notice that it is left out.
Result<> write_whole_review(exec::GraphChanges& changes, const Uuid16& uuid,
                            const ReviewPlan& plan) {
  TRY(write_review(changes, uuid, plan));
  if (TRY(changes.node(uuid))) return {};
  return fail(stage_failed("the review is too large to be stored"));
}

}  // namespace

bool applies(const pb::Applicability& applicability, std::string_view group_id, uint64_t size) {
  const auto& groups = applicability.group_ids;
  return size >= applicability.min_doc_bytes &&
         (groups.empty() || std::ranges::find(groups, group_id) != groups.end());
}

void ReviewerRegistry::register_reviewer(pb::Reviewer reviewer) {
  if (!reviewer.applicability) reviewer.applicability.emplace();
  const MutexLock lock(mutex_);
  std::string id = reviewer.reviewer_id;
  reviewers_.insert_or_assign(std::move(id), std::move(reviewer));
  ++revision_;
}

std::vector<pb::Reviewer> ReviewerRegistry::list() const {
  std::vector<pb::Reviewer> all;
  const MutexLock lock(mutex_);
  for (const auto& [id, reviewer] : reviewers_) all.push_back(reviewer);
  return all;
}

std::optional<pb::Reviewer> ReviewerRegistry::get(std::string_view id) const {
  const MutexLock lock(mutex_);
  const auto found = reviewers_.find(id);
  return found == reviewers_.end() ? std::nullopt : std::optional(found->second);
}

std::vector<pb::Reviewer> ReviewerRegistry::applicable(std::string_view group_id,
                                                       uint64_t size) const {
  std::vector<pb::Reviewer> found = list();
  std::erase_if(found, [&](const pb::Reviewer& reviewer) {
    return size == 0 || reviewer.run_policy != pb::RunPolicy::kOnIngest ||
           !applies(*reviewer.applicability, group_id, size);
  });
  return found;
}

Result<std::string> session_subject_text(const graph::Store& store, uint32_t shard,
                                         const Uuid16& session, std::string_view group_id) {
  std::vector<std::string> newest;
  size_t size = 0;
  rivize::Txn txn = store.begin();
  Result<bool> is_kept_back = false;
  const auto visit = [&](uint64_t seq, const pb::SessionMessage& turn) {
    const std::string_view text = text_of(turn);
    if (trim_white_space(text).empty()) return storage::Walk::kContinue;
    is_kept_back = is_kept_from_models({txn, store, shard}, session, group_id, seq, turn);
    if (!is_kept_back) return storage::Walk::kStop;
    if (*is_kept_back) return storage::Walk::kContinue;
    newest.push_back(without_middle(fmt::format("{}: {}", speaker_of(turn), text),
                                    kMaxSubjectCharacters - size));
    size += characters(newest.back()) + 1;
    return size < kMaxSubjectCharacters ? storage::Walk::kContinue : storage::Walk::kStop;
  };
  TRY(graph::visit_newest_turns({txn, store, shard}, session, visit));
  TRY(std::move(is_kept_back));
  std::string subject;
  for (auto text = newest.rbegin(); text != newest.rend(); ++text) {
    if (!subject.empty()) subject += '\n';
    subject += *text;
  }
  return subject;
}

Result<inference::InferenceProfile> resolve_reviewer_role(inference::RoleRegistry roles,
                                                          const pb::Reviewer& reviewer) {
  const auto role = inference::PipelineRole::reviewer(reviewer.reviewer_id);
  roles.assign_if_vacant(role, reviewer.profile_id);
  return roles.profile_for(role);
}

inference::ChatRequest review_request(const pb::Reviewer& reviewer,
                                      const inference::InferenceProfile& profile,
                                      std::string_view subject_text) {
  auto request = inference::ChatRequest::user_prompt(
      inference::PipelineRole::reviewer(reviewer.reviewer_id), profile.model,
      reviewer.prompt_version, fmt::format("{}\n\n---\n\n{}", reviewer.perspective, subject_text));
  request.profile_id = reviewer.profile_id;
  return request;
}

Uuid16 review_uuid(const Uuid16& subject, std::string_view reviewer_id) {
  return graph::identity::uuid_of_parts(kReviewTag, {subject.view(), reviewer_id});
}

ReviewPlan plan_review(const pb::Reviewer& reviewer, const inference::InferenceProfile& profile,
                       const Uuid16& subject, std::string group_id, std::string content,
                       inference::Embedding embedding) {
  return {.subject_uuid = subject,
          .reviewer_id = reviewer.reviewer_id,
          .display_name = reviewer.display_name,
          .perspective = reviewer.perspective,
          .content = std::move(content),
          .profile_id = profile.id,
          .model_id = profile.model,
          .prompt_version = reviewer.prompt_version,
          .group_id = std::move(group_id),
          .embedding = {std::move(embedding)},
          .origin_actor_id = "reviewer:" + reviewer.reviewer_id};
}

Result<> add_review(exec::Batch& batch, const ReviewPlan& plan) {
  exec::GraphChanges changes(batch, plan.group_id,
                             graph::AclTag::group_for(plan.group_id).to_bytes());
  TRY(write_whole_review(changes, review_uuid(plan.subject_uuid, plan.reviewer_id), plan));
  std::move(changes).finish();
  return {};
}

Result<> add_attached_review(exec::GraphChanges& changes, const Uuid16& episode,
                             const pb::AttachedReview& review) {
  ReviewPlan plan{.subject_uuid = episode,
                  .reviewer_id = review.reviewer_id,
                  .perspective = review.perspective,
                  .content = review.content,
                  .model_id = review.model_id,
                  .group_id = changes.group_id(),
                  .origin_actor_id = "reviewer:" + review.reviewer_id};
  if (review.structured) {
    plan.structured =
        inference::to_text(to_json(pb::google::Value::struct_value(*review.structured)));
  }
  if (review.origin) {
    plan.origin_source_class = std::to_underlying(review.origin->source_class);
    if (!review.origin->actor_id.empty()) plan.origin_actor_id = review.origin->actor_id;
  }
  const Uuid16 uuid = graph::identity::uuid_of_parts(
      kReviewTag, {episode.view(), review.reviewer_id, review.perspective, review.content});
  return write_whole_review(changes, uuid, plan);
}

// --- To COMMUNITY_DIRTY ---

namespace {

// Reviews are optional: if a reviewer has not answered after as many attempts as a stage has, the
// turn goes on without its review, whatever the error.
Result<std::optional<std::string>> ask_reviewer(const StageTools& tools,
                                                const pb::EnrichCheckpoint& checkpoint,
                                                const inference::ChatRequest& request) {
  const std::string who = request.role->canonical_name();
  // Turns that were added together have the same session reviewed one after the other.
  const std::string question =
      fmt::format("{}\n{}\n{}", who, request.model, request.messages.front().content);
  if (auto known = tools.answered.find(checkpoint, question)) return known;
  auto reply = tools.backend.chat(request, tools.options);
  if (reply) {
    tools.answered.add(checkpoint, question, reply->text);
    return std::move(reply->text);
  }
  if (checkpoint.attempt + 1 < kRetries.attempts || tools.options.stop.stop_requested()) {
    return fail(stage_failed(who + ": " + reply.error().message()));
  }
  log_line("WARN: enrichment: a session goes without its review by {}: {}", who,
           reply.error().message());
  return std::nullopt;
}

}  // namespace

Result<std::vector<Bytes>> review_sessions(const StageTools& tools, Episodes episodes) {
  constexpr uint64_t kAnySize = std::numeric_limits<uint64_t>::max();
  const auto& reviewers = tools.configuration.review.reviewers;
  std::vector<Bytes> outputs;
  bool has_embedder = false;
  for (const auto& [uuid, checkpoint] : episodes) {
    Json reviews = Json::array();
    const auto session = Uuid16::from_bytes(checkpoint.session_uuid);
    if (!session) {
      return fail(stage_failed("checkpoint session_uuid is not 16 bytes"));
    }
    // Read the whole session only if the group has a reviewer at all.
    if (reviewers && !reviewers->applicable(checkpoint.group_id, kAnySize).empty()) {
      const std::string subject = TRY(session_subject_text(
          tools.engine.store(), tools.engine.shard(), *session, checkpoint.group_id));
      for (const pb::Reviewer& reviewer :
           reviewers->applicable(checkpoint.group_id, subject.size())) {
        // Reviewers without a model are skipped; the status of the pipeline lists them.
        const auto profile = resolve_reviewer_role(tools.roles.snapshot(), reviewer);
        if (!profile) continue;
        // If the embedder is away, the review would be paid for in vain.
        if (!has_embedder) TRY(tools.embed({"test"}));
        has_embedder = true;
        auto content =
            TRY(ask_reviewer(tools, checkpoint, review_request(reviewer, *profile, subject)));
        if (!content) continue;
        std::vector<inference::Embedding> vectors = TRY(tools.embed({*content}));
        reviews.push_back(
            inference::to_json_value(plan_review(reviewer, *profile, *session, checkpoint.group_id,
                                                 *std::move(content), std::move(vectors.front()))));
      }
    }
    outputs.push_back(inference::to_text(reviews));
  }
  return outputs;
}

Result<> write_reviews(exec::GraphChanges& changes, ByteView output) {
  const auto reviews = inference::parse_json(output);
  if (!reviews) return fail(not_serialized(reviews.error()));
  for (const Json& review : *reviews) {
    const auto plan = inference::from_json_value<ReviewPlan>(review);
    if (!plan) return fail(not_serialized(plan.error()));
    TRY(write_review(changes, review_uuid(plan->subject_uuid, plan->reviewer_id), *plan));
  }
  return {};
}

}  // namespace kelbrant::enrich
