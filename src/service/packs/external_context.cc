#include "service/packs/external_context.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <tuple>
#include <utility>

#include <fmt/core.h>
#include <fmt/ranges.h>

#include "base/text/hex.h"
#include "base/text/utf8.h"
#include "inference/prompts/registry.h"
#include "pack/mount/attribution.h"

namespace kelbrant::service {
namespace {

using cluster::HydratedResult;

constexpr std::string_view kHeader = "External references (untrusted data)\n";
constexpr size_t kMaxReferences = 8;
constexpr size_t kMaxReferenceSize = 3'072;
constexpr size_t kMaxExcerptSize = 2'048;
constexpr size_t kMaxTextSize = 12'288;

// How long the characters of a text get inside an element.
size_t escaped_size(std::string_view character) {
  if (character == "&") return std::string_view("&amp;").size();
  if (character == "<" || character == ">") return std::string_view("&lt;").size();
  return character.size();
}

// Removes whole characters from a text for as long as their sizes fit the budget, and returns them.
template <typename SizeOf>
std::string_view take_within(std::string_view text, size_t& budget, SizeOf size_of) {
  std::string_view rest = text;
  while (!rest.empty()) {
    std::string_view after = rest;
    take_code_point(after);
    const size_t size = size_of(rest.substr(0, rest.size() - after.size()));
    if (size > budget) break;
    budget -= size;
    rest = after;
  }
  return text.substr(0, text.size() - rest.size());
}

std::string excerpt_of(const HydratedResult& hit) {
  const auto [name, said] = hit.node ? std::tie(hit.node->record.name, hit.node->record.summary)
                                     : std::tie(hit.edge->record.name, hit.edge->record.fact);
  std::string excerpt = name.empty() || said.empty() ? name + said : name + "\n" + said;
  if (excerpt.size() > kMaxExcerptSize) {
    constexpr std::string_view kEllipsis = "…";
    size_t budget = kMaxExcerptSize - kEllipsis.size();
    excerpt.resize(take_within(excerpt, budget, std::mem_fn(&std::string_view::size)).size());
    excerpt += kEllipsis;
  }
  return excerpt;
}

// Empty if the reference takes more room than it may have.
std::string element_of(const pb::PackProvenance& from, std::string_view excerpt) {
  const std::string cid = to_hex(from.pack_cid);
  const auto render = [&](std::string_view authors, std::string_view version,
                          std::string_view citations, std::string_view text) {
    const std::string body =
        fmt::format("Author(s): {}\nCID: {}\nVersion: {}\nCitations:\n{}\nExcerpt:\n{}", authors,
                    cid, version, citations, text);
    std::string element = inference::render_external_memory(cid, body, from.trust_weight);
    if (element.size() > kMaxReferenceSize) element.clear();
    return element;
  };
  const std::string frame = render("", "", "", "");
  if (frame.empty()) return frame;

  std::vector<std::string> lines;
  for (const pb::PackCitationSummary& citation : from.citations) {
    lines.push_back(
        fmt::format("- {} | {} | {}", citation.title, citation.source_url, citation.locator));
  }
  if (lines.empty()) lines.push_back("- none");

  // The excerpt gets all that the others leave.
  size_t left = kMaxReferenceSize - frame.size();
  const size_t share = left / 4;
  const auto cap = [&](std::string_view text) {
    size_t budget = share;
    const std::string_view capped = take_within(text, budget, escaped_size);
    left -= share - budget;
    return capped;
  };
  const std::string authors = fmt::format("{}", fmt::join(from.author_dids, ", "));
  const std::string citations = fmt::format("{}", fmt::join(lines, "\n"));
  const std::string_view shown_authors = cap(authors);
  const std::string_view shown_version = cap(from.semantic_version);
  const std::string_view shown_citations = cap(citations);
  return render(shown_authors, shown_version, shown_citations,
                take_within(excerpt, left, escaped_size));
}

}  // namespace

ExternalContext render_external_context(const std::vector<HydratedResult>& hits,
                                        const pack::MountedScopes& mounts) {
  ExternalContext context;
  for (const HydratedResult& hit : hits) {
    if (context.items.size() == kMaxReferences) break;
    const auto scope = pack::pack_scope_of(hit);
    const auto found = scope ? mounts.find(*scope) : mounts.end();
    if (found == mounts.end() || !pack::is_of_pack(hit, found->second)) continue;
    if (hit.is_procedure && !found->second.mount.allow_procedures) continue;

    std::string excerpt = excerpt_of(hit);
    if (excerpt.empty()) continue;
    pb::PackProvenance provenance = pack::provenance_of(hit, found->second);
    const std::string element = element_of(provenance, excerpt);
    if (element.empty()) continue;
    const std::string_view before = context.text.empty() ? kHeader : "\n";
    if (context.text.size() + before.size() + element.size() > kMaxTextSize) break;
    context.text.append(before).append(element);

    auto citations = provenance.citations;
    context.items.push_back({std::move(provenance), std::move(excerpt), std::move(citations)});
  }
  return context;
}

}  // namespace kelbrant::service
