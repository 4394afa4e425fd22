#include "logs/event_filter.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text/ascii.h"
#include "graph/text/unicode.h"

namespace kelbrant::logs {
namespace {

std::string to_lower_unicode(std::string_view text) {
  std::string lower;
  graph::append_lowercase(lower, text);
  return lower;
}

bool is_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
}

// An empty field of the filter matches everything.
template <typename T>
bool allows(const std::vector<T>& wanted, const T& value) {
  return wanted.empty() || std::ranges::find(wanted, value) != wanted.end();
}
bool allows(const std::string& wanted, const std::string& value) {
  return wanted.empty() || wanted == value;
}

}  // namespace

EventFilter::EventFilter(std::optional<pb::LogFilter> filter)
    : filter_(std::move(filter).value_or(pb::LogFilter())),
      text_(to_lower_unicode(filter_.text)),
      text_is_ascii_(is_ascii(text_)) {}

bool EventFilter::matches(const pb::DebugEvent& event) const {
  return allows(filter_.categories, event.category) && allows(filter_.stages, event.stage) &&
         allows(filter_.statuses, event.status) && allows(filter_.group_id, event.group_id) &&
         allows(filter_.session_id, event.session_id) && allows(filter_.node_ids, event.node_id) &&
         allows(filter_.trace_id, event.trace_id) &&
         (filter_.since_us == 0 || event.ts_us >= filter_.since_us) &&
         (filter_.until_us == 0 || event.ts_us <= filter_.until_us) &&
         (text_.empty() || has_text(event));
}

bool EventFilter::has_text(const pb::DebugEvent& event) const {
  thread_local std::string text;
  text.clear();
  for (const std::string* part : {&event.title, &event.input_summary, &event.output_summary,
                                  &event.artifact_summary, &event.error}) {
    if (part != &event.title) text += ' ';
    text += *part;
  }
  // Only two non-ASCII characters have ASCII in their lower case: the Kelvin sign and dotted I.
  const bool needs_unicode = !text_is_ascii_ || text.find("\u212a") != std::string::npos ||
                             text.find("\u0130") != std::string::npos;
  if (needs_unicode) return to_lower_unicode(text).find(text_) != std::string::npos;
  for (char& c : text) c = to_lower(c);
  return text.find(text_) != std::string::npos;
}

}  // namespace kelbrant::logs
