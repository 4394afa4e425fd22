// Cypher scripts, which read and change the graph.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "authz/method_commands.h"
#include "authz/proofs/verified_invocation.h"
#include "base/clock.h"
#include "base/hash/blake3.h"
#include "base/text/excerpt.h"
#include "cluster/cypher_fanout.h"
#include "cypher/parser.h"
#include "dream/learning/stats_buffer.h"
#include "exec/plan_cache.h"
#include "graph/identity.h"
#include "service/call_report.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "service/query/cypher_values.h"
#include "settings/catalog.h"
#include "wire/codec.h"

namespace kelbrant::service {
namespace {

constexpr std::string_view kWriteCommand = "/memory/write";

exec::ReadConsistency consistency(const pb::CypherRequest& request) {
  static_assert(settings::Setting("read.default_consistency")->default_value == "leader");
  switch (request.consistency) {
    case pb::Consistency::kLinearizable:
      return exec::ReadConsistency::linearizable();
    case pb::Consistency::kStaleOk:
      return exec::ReadConsistency::stale(request.stale_max_lag_ms);
    default:
      return exec::ReadConsistency::leader();
  }
}

// Every right below "/memory" lets its holder read by a script. To write takes one that says so.
edge::Result<> check_may_write(const edge::Call& call) {
  const auto* invocation = call.attachment<authz::VerifiedInvocation>();
  if (!invocation) return {};
  const std::string& command = invocation->command.text();
  if (command == "/memory" || command == kWriteCommand) return {};
  return fail(authz::not_authorized(invocation->command, kWriteCommand));
}

// Two tenants may choose the same id, so it is hashed with the group, and with the caller's rights
// if they do not cover that group. Nor can anybody guess an id that the node itself uses.
Bytes engine_request_id(ByteView client_id, std::string_view group_id, const edge::Call& call) {
  constexpr std::string_view kTag = "kelbrant.cypher.request.v1";
  if (client_id.empty()) return {};
  if (covers_group(call, group_id)) {
    return graph::identity::uuid_of_parts(kTag, {group_id, client_id}).to_bytes();
  }
  const auto& filter = *call.attachment<authz::VisibilityFilter>();
  Bytes rights;
  const graph::AclScope scope = filter.write_scope();
  for (const storage::AclTag& tag : *scope.listed_tags()) rights += tag.to_bytes();
  return graph::identity::uuid_of_parts(kTag, {group_id, client_id, rights, filter.group_name})
      .to_bytes();
}

// A digest of the script and its parameters, which must be the same in a repeated request.
Bytes digest_of(const pb::CypherRequest& request) {
  Blake3 digest;
  digest.update(request.query);
  if (!request.request_id.empty() && request.params && !request.params->fields.empty()) {
    digest.update(as_view(blake3(wire::encode(*request.params))));
  }
  return Bytes(as_view(digest.finalize()));
}

pb::PRow row_to_proto(const exec::Row& row) {
  pb::PRow cells;
  cells.values.reserve(row.size());
  for (const exec::RuntimeValue& value : row) {
    cells.values.push_back(runtime_value_to_pvalue(value));
  }
  return cells;
}

// What a repetition is to be answered with. Long answers would be stored twice for little use.
Bytes kept_answer(const exec::ExecOutcome& outcome) {
  constexpr uint64_t kMaxRowBytes = 16 << 10;
  pb::CypherResponse reply{.columns = outcome.columns};
  uint64_t size = 0;
  for (const exec::Row& row : outcome.rows) {
    reply.rows.push_back(row_to_proto(row));
    size += wire::encoded_size(reply.rows.back());
    if (size > kMaxRowBytes) return {};
  }
  reply.summary = summary_to_proto(*outcome.summary);
  return wire::encode(reply);
}

edge::Result<pb::CypherResponse> answer_again(ByteView kept) {
  if (kept.empty()) {
    return fail(edge::already_exists(
        "this request was carried out before, and its answer was too long to be kept"));
  }
  return in_context("the answer that was kept", wire::decode<pb::CypherResponse>(kept));
}

void describe(DebugRecord& record, const pb::CypherRequest& request) {
  const std::string_view shown = first_characters(request.query, 400);
  const pb::google::Struct params = request.params.value_or(pb::google::Struct());
  if (params.fields.empty()) {
    record.input_summary = fmt::format("cypher: {}", shown);
    record.input_full = request.query;
  } else {
    record.input_summary =
        fmt::format("cypher: {} · params {}", shown, render_params(params, kSummaryLimits));
    record.input_full =
        fmt::format("{}\n--- params ---\n{}", request.query, render_params(params, kPayloadLimits));
  }
}

class Cypher {
 public:
  explicit Cypher(const Collaborators& node)
      : coordinator_(node.coordinator), stats_(node.stats), debug_log_(node.debug_sink) {}

  edge::Result<pb::CypherResponse> execute(edge::Call& call, pb::CypherRequest request) const {
    CallReport report(*debug_log_, DebugStage::kExecuteCypher);
    if (report) describe(*report, request);
    auto reply = run(call, std::move(request), report);
    if (report && reply) {
      report->title = fmt::format("cypher ok — {} row(s)", reply->rows.size());
      report->output_summary = fmt::format("{} column(s) · {} row(s){}", reply->columns.size(),
                                           reply->rows.size(), reply->summary ? " · wrote" : "");
    } else if (report) {
      report->title = "cypher failed";
    }
    report.send(reply);
    return reply;
  }

 private:
  edge::Result<pb::CypherResponse> run(edge::Call& call, pb::CypherRequest request,
                                       CallReport& report) const {
    const Bytes digest = digest_of(request);
    const exec::Params params =
        struct_to_params(std::move(request.params).value_or(pb::google::Struct()));
    const storage::Value* group_param = params.get("group_id");
    const auto* group = group_param ? group_param->get_if<std::string>() : nullptr;
    const std::string_view group_id = group ? *group : std::string_view();

    const auto plan = plans_->plan(request.query, call.stop_token(), call.account());
    const bool is_faulty = !plan && plan.error().code() == Error::kInvalidArgument;
    const bool is_crowded = !plan && plan.error().code() == Error::kCrowded;
    // Whether it writes takes another look at the script, which nobody waits for if he has left.
    if (!plan && !is_faulty && !is_crowded) return fail(plan.error());
    const bool writes = plan ? (*plan)->write() : exec::may_write(request.query);
    if (is_crowded) return fail(refusal(call, report, writes, plan.error()));
    if (writes && plan) TRY(check_may_write(call));
    const auto [shards, is_global] = TRY(coordinator_->plan_cypher(
        group_id, writes ? Access::kWrite : Access::kRead, request.routing_epoch));
    // Routing errors are reported before errors in the script.
    if (!plan) return fail(plan.error());

    exec::ScriptOptions options{
        .request = {.id = engine_request_id(request.request_id, group_id, call),
                    .group_id = std::string(group_id),
                    .digest = digest,
                    .encode = kept_answer},
        .payer = payer_of(call, group_id),
        .consistency = consistency(request),
        .stop = call.stop_token(),
        .account = call.account()};
    if (const auto* filter = call.attachment<authz::VisibilityFilter>()) {
      options.scope = writes ? filter->write_scope() : filter->read_scope_without_packs();
    }

    auto done = is_global ? cluster::cypher_fanout(shards, **plan, params, options)
                          : shards.front()->execute(**plan, params, options);
    if (!done) return fail(refusal(call, report, writes, done.error()));
    exec::ExecOutcome outcome = std::move(*done);
    if (outcome.first_answer) return answer_again(*outcome.first_answer);

    pb::CypherResponse reply{.columns = std::move(outcome.columns)};
    reply.rows.reserve(outcome.rows.size());
    std::vector<storage::Uuid16> elements;
    for (exec::Row& shown : outcome.rows) {
      if (options.stop.stop_requested()) return fail(exec::abandoned());
      const exec::Row row = std::move(shown);  // a long answer is not held twice
      reply.rows.push_back(row_to_proto(row));
      if (!stats_) continue;
      for (const exec::RuntimeValue& value : row) add_elements(value, elements);
    }
    if (stats_) stats_->record_accesses(elements, Clock::system().now_ms());
    if (outcome.summary) reply.summary = summary_to_proto(*outcome.summary);
    // The reply is as large as the rows were, and stays until it is encoded.
    const uint64_t size = outcome.memory.held();
    outcome.memory.clear();
    if (const auto kept = call.keep(size); !kept && !writes) return fail(kept.error());
    return reply;
  }

  // A script that writes, and has not yet, waits for memory that others have.
  static edge::Status refusal(edge::Call& call, CallReport& report, bool writes,
                              const Error& error) {
    const bool may_wait = writes && error.code() == Error::kCrowded && !error.may_be_done();
    if (may_wait && call.begin_anew()) report.drop();
    return error;
  }

  const std::shared_ptr<Coordinator> coordinator_;
  const std::shared_ptr<dream::StatsBuffer> stats_;  // null: accesses are not counted
  const std::shared_ptr<DebugSink> debug_log_;
  const std::shared_ptr<exec::PlanCache> plans_ = std::make_shared<exec::PlanCache>();
};

}  // namespace

void cypher_methods(const Collaborators& node, edge::Routes& routes) {
  routes.add(pb::QueryService::kExecuteCypher, std::bind_front(&Cypher::execute, Cypher(node)),
             {.may_begin_anew = true});
}

}  // namespace kelbrant::service
