// Matches debug events against a client's filter. Made once for a search of perhaps 100,000 events.

#pragma once

#include <optional>
#include <string>

#include "wire/pb/debug_log.h"

namespace kelbrant::logs {

// Any thread may ask.
class EventFilter {
 public:
  // Without one, everything matches.
  explicit EventFilter(std::optional<pb::LogFilter> filter);

  bool matches(const pb::DebugEvent& event) const;

 private:
  bool has_text(const pb::DebugEvent& event) const;

  const pb::LogFilter filter_;
  const std::string text_;  // in lower case
  const bool text_is_ascii_;
};

}  // namespace kelbrant::logs
