#include "authz/proofs/command.h"

#include <ranges>
#include <vector>

#include <fmt/ranges.h>
#include <unicode/uchar.h>

#include "authz/invalid.h"
#include "base/text/text.h"
#include "base/text/utf8.h"

namespace kelbrant::authz {
namespace {

constexpr std::string_view kRoot = "/";

bool has_upper_case(std::string_view text) {
  while (!text.empty()) {
    if (u_hasBinaryProperty(static_cast<UChar32>(take_code_point(text)), UCHAR_UPPERCASE)) {
      return true;
    }
  }
  return false;
}

}  // namespace

Result<Command> Command::parse(std::string_view text) {
  if (!text.starts_with('/')) return invalid("command must begin with a slash");
  if (text == kRoot) return Command(text);
  if (text.ends_with('/')) return invalid("command must not have a trailing slash");
  if (has_upper_case(text)) return invalid("command must be lowercase");
  if (text.contains("//")) return invalid("command segments must not be empty.");
  return Command(text);
}

Command Command::of(std::string_view constant) {
  auto command = parse(constant);
  INVARIANT(command, "static command path is a valid UCAN command");
  return std::move(*command);
}

bool Command::starts_with(const Command& prefix) const {
  if (prefix.text_ == kRoot) return true;
  return text_.starts_with(prefix.text_) &&
         (text_.size() == prefix.text_.size() || text_[prefix.text_.size()] == '/');
}

bool Command::is_write() const {
  static const Command kWrite = of("/memory/write"), kGoalWrite = of("/memory/goal/write");
  return starts_with(kWrite) || starts_with(kGoalWrite);
}

std::string Command::debug_text() const {
  std::vector<std::string> segments;
  if (text_ != kRoot) {
    for (const auto segment : std::views::split(std::string_view(text_).substr(1), '/')) {
      segments.push_back(quoted_text({segment.begin(), segment.end()}));
    }
  }
  return fmt::format("Command([{}])", fmt::join(segments, ", "));
}

}  // namespace kelbrant::authz
