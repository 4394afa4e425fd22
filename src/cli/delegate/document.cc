#include "cli/delegate/document.h"

#include <cerrno>
#include <limits>

#include <fmt/ranges.h>
#include <unistd.h>

#include "base/clock.h"
#include "base/env.h"
#include "base/files/file.h"
#include "base/text/base64.h"
#include "base/text/text.h"
#include "inference/model/json.h"

namespace kelbrant::cli {
namespace {

std::string quoted(const std::string& text) { return inference::to_text(text); }

std::string cids_json_line(std::string_view key, const std::vector<std::string>& cids) {
  if (cids.empty()) return "";
  std::vector<std::string> items;
  for (const std::string& cid : cids) items.push_back(quoted(cid));
  return fmt::format("  \"{}\": [{}],\n", key, fmt::join(items, ", "));
}

}  // namespace

DelegationEntry DelegationEntry::of(ByteView envelope) {
  return {to_base64(authz::delegation_cid(envelope).to_bytes()), to_base64(envelope)};
}

std::string DelegationDocument::to_text() const {
  std::string text = fmt::format("{{\n  \"subject\": {},\n", quoted(subject));
  if (group) text += fmt::format("  \"group\": {},\n", quoted(*group));
  text += cids_json_line("packCids", pack_cids);
  text += cids_json_line("diffCids", diff_cids);
  text += fmt::format("  \"command\": {},\n  \"audience\": {},\n  \"delegations\": [\n",
                      quoted(command), quoted(audience));
  std::vector<std::string> entries;
  for (const auto& [cid, envelope] : delegations) {
    entries.push_back(
        fmt::format("    {{ \"cid\": {}, \"envelope\": {} }}", quoted(cid), quoted(envelope)));
  }
  return text + fmt::format("{}\n  ]\n}}\n", fmt::join(entries, ",\n"));
}

DelegateResult<uint64_t> parse_duration_secs(std::string_view text) {
  text = trim_white_space(text);
  std::string_view digits = text;
  uint64_t unit = 1;
  for (const auto& [letter, seconds] :
       {std::pair('d', 86'400), {'h', 3'600}, {'m', 60}, {'s', 1}}) {
    if (!text.ends_with(letter)) continue;
    digits.remove_suffix(1);
    unit = seconds;
  }
  const std::optional<uint64_t> count = parse_decimal(digits);
  if (!count || *count > std::numeric_limits<uint64_t>::max() / unit) {
    return fail(fmt::format("invalid --expires duration {}", quoted_text(text)));
  }
  return *count * unit;
}

DelegateResult<uint64_t> expiry_after(uint64_t seconds) {
  const int64_t now = Clock::system().now_ms() / 1000;
  if (now < 0) return fail(std::string("system clock before UNIX epoch"));
  if (seconds > authz::kMaxSeconds - now) {
    return fail(fmt::format("--expires lies too far ahead: {} seconds from now", seconds));
  }
  return now + seconds;
}

DelegateResult<authz::Command> parse_command(std::string_view text) {
  auto command = authz::Command::parse(trim_white_space(text));
  if (!command) {
    return fail(
        fmt::format("invalid --command {}: {}", quoted_text(text), command.error().message()));
  }
  return std::move(*command);
}

DelegateResult<authz::Nonce> random_nonce() {
  authz::Nonce nonce;
  if (::getentropy(nonce.data(), nonce.size()) == 0) return nonce;
  return fail(fmt::format("no entropy source: {}", IoError::from_errno(errno).message()));
}

std::string message(const authz::KeyFileError& error, std::string_view option,
                    const std::string& path, std::string_view name, std::string_view long_name) {
  using Kind = authz::KeyFileError::Kind;
  switch (error.kind) {
    case Kind::kUnreadable:
      return fmt::format("cannot read {} {}: {}", option, path, error.io_reason);
    case Kind::kNoText:
      return fmt::format("{} is neither 32 raw bytes nor hex", long_name);
    case Kind::kWrongSize:
      return fmt::format("{} must be 32 raw bytes or 64 hex chars, got {} bytes", name, error.size);
    case Kind::kNoDigits:
      return fmt::format("{} contains a non-hex character", long_name);
  }
  fatal("every kind of error has a message");
}

}  // namespace kelbrant::cli
