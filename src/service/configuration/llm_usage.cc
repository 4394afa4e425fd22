#include "service/configuration/llm_usage.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <limits>
#include <map>
#include <string_view>
#include <tuple>
#include <utility>

#include <fmt/format.h>

#include "base/text/text.h"

namespace kelbrant::service {
namespace {

using inference::LlmUsage;
using inference::LlmUsageKey;
using inference::LlmUsageRegistry;

template <typename T>
void add_saturating(T& sum, T value) {
  if (__builtin_add_overflow(sum, value, &sum)) sum = std::numeric_limits<T>::max();
}

void merge_timing(pb::RollingTiming& merged, const pb::RollingTiming& more) {
  const double before = merged.samples, added = more.samples, all = before + added;
  if (all == 0) return;
  const auto mean = [&](double a, double b) { return (a * before + b * added) / all; };
  merged.avg_ms = mean(merged.avg_ms, more.avg_ms);
  merged.p50_ms = mean(merged.p50_ms, more.p50_ms);
  merged.min_ms = std::min(merged.min_ms, more.min_ms);
  merged.max_ms = std::max(merged.max_ms, more.max_ms);
  add_saturating(merged.samples, more.samples);
  merged.window_secs = std::max(merged.window_secs, more.window_secs);
}

void merge_row(pb::LlmUsageRow& merged, const pb::LlmUsageRow& more) {
  for (const auto counter :
       {&pb::LlmUsageRow::calls, &pb::LlmUsageRow::errors, &pb::LlmUsageRow::input_tokens,
        &pb::LlmUsageRow::output_tokens, &pb::LlmUsageRow::cost_micro_usd,
        &pb::LlmUsageRow::list_cost_micro_usd}) {
    add_saturating(merged.*counter, more.*counter);
  }
  merged.cost_source = std::max(merged.cost_source, more.cost_source);
  if (!merged.recent) {
    merged.recent = more.recent;
  } else if (more.recent) {
    merge_timing(*merged.recent, *more.recent);
  }
}

std::string_view name_of(pb::LlmCostSource source) {
  constexpr std::array<std::string_view, 4> kNames{"none", "table", "included", "reply"};
  return kNames[static_cast<size_t>(source)];
}

struct Family {
  std::string_view metric;
  std::string_view help;
  uint64_t LlmUsage::* value;
  bool is_money = false;
  bool has_source = false;
};

constexpr std::array<Family, 6> kFamilies{{
    {"kelbrant_llm_calls_total", "LLM backend calls since process start.", &LlmUsage::calls},
    {"kelbrant_llm_errors_total", "Failed LLM backend calls.", &LlmUsage::errors},
    {"kelbrant_llm_input_tokens_total", "Input (prompt) tokens sent to LLM backends.",
     &LlmUsage::input_tokens},
    {"kelbrant_llm_output_tokens_total", "Output (completion) tokens returned by LLM backends.",
     &LlmUsage::output_tokens},
    {"kelbrant_llm_cost_usd_total",
     "Accumulated LLM cost in USD (reply-reported, table-estimated, or zero for flat-covered "
     "calls).",
     &LlmUsage::cost_micro_usd, true, true},
    {"kelbrant_llm_list_cost_usd_total",
     "List-price equivalent of the same tokens at public API prices (subscription-savings figure "
     "for included rows).",
     &LlmUsage::list_cost_micro_usd, true},
}};

}  // namespace

pb::GetLlmUsageResponse usage_response(const LlmUsageRegistry& registry) {
  const auto timings = registry.snapshot_timing();
  pb::GetLlmUsageResponse response;
  for (const auto& [key, usage] : registry.snapshot()) {
    pb::LlmUsageRow& row = response.rows.emplace_back();
    row = {.provider = key.provider,
           .model = key.model,
           .kind = std::string(name_of(key.kind)),
           .calls = usage.calls,
           .errors = usage.errors,
           .input_tokens = usage.input_tokens,
           .output_tokens = usage.output_tokens,
           .cost_micro_usd = usage.cost_micro_usd,
           .cost_source = usage.cost_source,
           .list_cost_micro_usd = usage.list_cost_micro_usd,
           .role = key.role,
           .recent = {}};
    if (const auto timing = timings.find(key); timing != timings.end()) {
      row.recent = {.samples = timing->second.samples,
                    .window_secs = LlmUsageRegistry::kWindow.count(),
                    .min_ms = timing->second.min_ms,
                    .avg_ms = timing->second.avg_ms,
                    .p50_ms = timing->second.p50_ms,
                    .max_ms = timing->second.max_ms};
    }
  }
  return response;
}

pb::GetLlmUsageResponse merge_cluster_usage(std::vector<pb::NodeLlmUsage> reports,
                                            std::vector<uint64_t> unreachable_nodes) {
  std::ranges::stable_sort(reports, {}, &pb::NodeLlmUsage::node_id);
  std::ranges::sort(unreachable_nodes);
  unreachable_nodes.erase(std::ranges::unique(unreachable_nodes).begin(), unreachable_nodes.end());

  pb::GetLlmUsageResponse response;
  std::map<std::tuple<std::string, std::string, std::string, std::string>, pb::LlmUsageRow> merged;
  for (const pb::NodeLlmUsage& report : reports) {
    response.nodes_reported.push_back(report.node_id);
    for (const pb::LlmUsageRow& row : report.rows) {
      const auto [found, is_new] =
          merged.try_emplace({row.provider, row.model, row.role, row.kind}, row);
      if (!is_new) merge_row(found->second, row);
    }
  }
  for (auto& [key, row] : merged) response.rows.push_back(std::move(row));
  response.partial = !unreachable_nodes.empty();
  response.unreachable_nodes = std::move(unreachable_nodes);
  response.per_node = std::move(reports);
  return response;
}

std::string prometheus_text(const LlmUsageRegistry& registry) {
  const auto rows = registry.snapshot();
  std::string text;
  text.reserve(1024 + 360 * rows.size());
  const auto out = std::back_inserter(text);
  for (const Family& family : kFamilies) {
    fmt::format_to(out, "# HELP {} {}\n# TYPE {} counter\n", family.metric, family.help,
                   family.metric);
    for (const auto& [key, usage] : rows) {
      fmt::format_to(out, R"({}{{provider="{}",model="{}",role="{}",kind="{}")", family.metric,
                     escape_label(key.provider), escape_label(key.model), escape_label(key.role),
                     name_of(key.kind));
      if (family.has_source) fmt::format_to(out, R"(,source="{}")", name_of(usage.cost_source));
      const uint64_t value = usage.*family.value;
      if (family.is_money) {
        fmt::format_to(out, "}} {}\n", plain_float(static_cast<double>(value) / 1e6));
      } else {
        fmt::format_to(out, "}} {}\n", value);
      }
    }
  }
  return text;
}

}  // namespace kelbrant::service
