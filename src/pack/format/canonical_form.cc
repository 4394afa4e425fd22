#include "pack/format/canonical_form.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/hash/blake3.h"
#include "base/text/hex.h"
#include "base/text/normal_form.h"
#include "pack/format/license.h"

namespace kelbrant::pack {
namespace {

using enum PackError::Kind;

// Empty, or what is wrong with a version by Semantic Versioning 2.0.0.
std::string_view version_fault(std::string_view text) {
  const auto is_number = [](std::string_view part) {
    return std::ranges::all_of(part, [](char c) { return c >= '0' && c <= '9'; });
  };
  const auto is_identifier = [](std::string_view part) {
    return !part.empty() && std::ranges::all_of(part, [](char c) {
      return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-';
    });
  };
  const auto all_parts = [](std::string_view list, auto holds) {
    for (size_t dot; (dot = list.find('.')) != list.npos; list.remove_prefix(dot + 1)) {
      if (!holds(list.substr(0, dot))) return false;
    }
    return holds(list);
  };
  const auto is_plain_number = [&](std::string_view part) {
    return !part.empty() && is_number(part) && (part.size() == 1 || part.front() != '0');
  };

  if (const size_t plus = text.find('+'); plus != text.npos) {
    if (!all_parts(text.substr(plus + 1), is_identifier)) return "invalid build metadata";
    text = text.substr(0, plus);
  }
  if (const size_t dash = text.find('-'); dash != text.npos) {
    const auto holds = [&](std::string_view part) {
      return is_identifier(part) && (!is_number(part) || is_plain_number(part));
    };
    if (!all_parts(text.substr(dash + 1), holds)) return "invalid pre-release identifier";
    text = text.substr(0, dash);
  }
  if (std::ranges::count(text, '.') != 2 || !all_parts(text, is_plain_number)) {
    return "expected MAJOR.MINOR.PATCH without leading zeros";
  }
  return {};
}

class Canonicalizer {
 public:
  bool changed() const { return changed_; }

  Result<> nfc(std::string_view field, std::string_view text) {
    if (!is_nfc(text)) return refuse<kNotNfcNormalized>(field);
    return {};
  }

  Result<> id(std::string_view owner, ByteView id) {
    if (id.size() != 16) return refuse<kInvalidLocalIdLength>(owner, id.size());
    return {};
  }

  Result<> digest(std::string_view field, ByteView digest) {
    if (digest.size() != 32) return refuse<kInvalidDigestLength>(field, digest.size());
    return {};
  }

  Result<> strings(std::string_view field, std::vector<std::string>& set) {
    for (const std::string& text : set) TRY(nfc(field, text));
    return sort_set(field, set, std::identity(), std::identity());
  }

  Result<> ids(std::string_view field, std::vector<Bytes>& set) {
    for (const Bytes& id : set) TRY(this->id(field, id));
    return sort_set(field, set, std::identity(), to_hex);
  }

  Result<> properties(std::vector<pb::PackProperty>& properties) {
    for (pb::PackProperty& property : properties) {
      TRY(nfc("property.key", property.key));
      if (!property.value) return refuse<kMissingPropertyValue>(property.key);
      TRY(value(*property.value));
    }
    return sort_set("properties.key", properties, &pb::PackProperty::key, std::identity());
  }

  Result<> license(std::string_view field, std::string& text) {
    TRY(nfc(field, text));
    auto canonical = canonical_license(text);
    if (!canonical) {
      return refuse<kInvalidSpdxExpression>(
          text, fmt::format("{}: {}", field, canonical.error().message()));
    }
    if (*canonical == text) return {};
    text = std::move(*canonical);
    changed_ = true;
    return {};
  }

  // Lists are compared and sorted by `key`; `shown` makes the text for the error.
  template <typename T, typename Key, typename Shown>
  Result<> sort_set(std::string_view field, std::vector<T>& items, Key key, Shown shown) {
    if (!std::ranges::is_sorted(items, {}, key)) {
      std::ranges::stable_sort(items, {}, key);
      changed_ = true;
    }
    const auto twice = std::ranges::adjacent_find(items, {}, key);
    if (twice == items.end()) return {};
    return refuse<kDuplicate>(field, shown(std::invoke(key, *twice)));
  }

 private:
  // The codec bounds the depth of values that come from outside.
  Result<> value(pb::PackValue& value) {
    using Kind = pb::PackValue::Kind;
    switch (value.kind.arm()) {
      case Kind::kNone:
        return refuse<kMissingValueKind>();
      case Kind::kNullValue:
        if (!*value.kind.null_value()) return refuse<kNonCanonicalNull>();
        return {};
      case Kind::kFloatValue: {
        double& number = *value.kind.float_value();
        if (!std::isfinite(number)) return refuse<kNonFiniteFloat>();
        if (number == 0 && std::signbit(number)) {
          number = 0;
          changed_ = true;
        }
        return {};
      }
      case Kind::kStringValue:
        return nfc("property.string_value", *value.kind.string_value());
      case Kind::kListValue:
        for (pb::PackValue& item : value.kind.list_value()->items) TRY(this->value(item));
        return {};
      case Kind::kObjectValue:
        return properties(value.kind.object_value()->entries);
      case Kind::kBoolValue:
      case Kind::kIntValue:
      case Kind::kTimestampUs:
      case Kind::kBytesValue:
        return {};
    }
    return {};
  }

  bool changed_ = false;
};

Result<> optional_text(Canonicalizer& form, std::string_view field,
                       const std::optional<std::string>& text) {
  if (!text) return {};
  TRY(form.nfc(field, *text));
  if (text->empty()) {
    return refuse<kInvalidManifestField>(field, "empty optional values are non-canonical");
  }
  return {};
}

}  // namespace

bool is_private_label(std::string_view label) {
  constexpr std::string_view kPrivateLabels[] = {"Alias", "Conflict", "Document", "Episodic",
                                                 "Goal",  "Plan",     "RiskNote", "Session"};
  return std::ranges::find(kPrivateLabels, label) != std::end(kPrivateLabels);
}

Result<bool> make_canonical(pb::PackNode& node) {
  Canonicalizer form;
  TRY(form.id("record.local_id", node.local_id));
  TRY(form.nfc("node.name", node.name));
  TRY(form.nfc("node.summary", node.summary));
  TRY(form.nfc("node.original_source_class", node.original_source_class));
  TRY(form.nfc("node.original_actor", node.original_actor));
  TRY(form.strings("node.labels", node.labels));
  TRY(form.properties(node.properties));
  TRY(form.ids("node.citation_ids", node.citation_ids));
  for (const std::string& label : node.labels) {
    if (is_private_label(label)) return refuse<kForbiddenLabel>(label);
  }
  return form.changed();
}

Result<bool> make_canonical(pb::PackEdge& edge) {
  Canonicalizer form;
  TRY(form.id("record.local_id", edge.local_id));
  TRY(form.id("edge.source_local_id", edge.source_local_id));
  TRY(form.id("edge.target_local_id", edge.target_local_id));
  TRY(form.nfc("edge.edge_type", edge.edge_type));
  TRY(form.nfc("edge.name", edge.name));
  TRY(form.nfc("edge.fact", edge.fact));
  TRY(form.nfc("edge.original_source_class", edge.original_source_class));
  TRY(form.nfc("edge.original_actor", edge.original_actor));
  TRY(form.properties(edge.properties));
  TRY(form.ids("edge.citation_ids", edge.citation_ids));
  return form.changed();
}

Result<bool> make_canonical(pb::PackCitation& citation) {
  Canonicalizer form;
  TRY(form.id("citation.local_id", citation.local_id));
  TRY(form.digest("citation.source_digest", citation.source_digest));
  TRY(form.nfc("citation.source_url", citation.source_url));
  TRY(form.nfc("citation.title", citation.title));
  TRY(form.nfc("citation.locator", citation.locator));
  TRY(form.nfc("citation.excerpt", citation.excerpt));
  TRY(form.nfc("citation.spdx_license", citation.spdx_license));
  TRY(form.nfc("citation.media_type", citation.media_type));
  TRY(form.nfc("citation.source_author", citation.source_author));
  TRY(optional_text(form, "citation.repository_revision", citation.repository_revision));
  TRY(optional_text(form, "citation.path", citation.path));
  // No line range, or a valid one.
  if ((citation.start_line == 0) != (citation.end_line == 0) ||
      citation.end_line < citation.start_line) {
    return refuse<kInvalidManifestField>("citation.line_range",
                                         "lines must be one-based, inclusive, and ordered");
  }
  if (!citation.license_inherited) {
    TRY(form.license("citation.spdx_license", citation.spdx_license));
  } else if (!citation.spdx_license.empty()) {
    return refuse<kInvalidManifestField>("citation.spdx_license",
                                         "inherited citations must not repeat a license");
  }
  return form.changed();
}

Result<bool> make_canonical(pb::PackEvidence& evidence) {
  Canonicalizer form;
  TRY(form.id("evidence.local_id", evidence.local_id));
  TRY(form.id("evidence.citation_local_id", evidence.citation_local_id));
  TRY(form.digest("evidence.digest", evidence.digest));
  if (evidence.digest != as_view(blake3(evidence.content))) {
    return refuse<kEvidenceDigestMismatch>();
  }
  TRY(form.nfc("evidence.media_type", evidence.media_type));
  TRY(form.license("evidence.spdx_license", evidence.spdx_license));
  return form.changed();
}

Result<bool> make_canonical(pb::PackManifest& manifest) {
  if (!manifest.core) return refuse<kMissingManifestCore>();
  pb::PackManifestCore& core = *manifest.core;
  Canonicalizer form;
  if (core.format_major != 1) {
    return refuse<kInvalidManifestField>("format_major", "Radizezur V1 requires 1");
  }
  if (core.format_minor != 0) {
    return refuse<kInvalidManifestField>("format_minor", "baseline Radizezur V1 requires 0");
  }
  if (core.content_policy_profile != kContentPolicy) {
    return refuse<kUnsupportedContentPolicy>(core.content_policy_profile);
  }
  if (!core.required_features.empty()) {
    return refuse<kUnsupportedFeature>(core.required_features.front());
  }
  TRY(form.nfc("manifest.title", core.title));
  TRY(form.nfc("manifest.description", core.description));
  TRY(form.nfc("manifest.semantic_version", core.semantic_version));
  TRY(form.nfc("manifest.spdx_license", core.spdx_license));
  TRY(form.nfc("manifest.source_repository_url", core.source_repository_url));
  TRY(form.nfc("manifest.source_revision", core.source_revision));
  TRY(form.strings("manifest.tags", core.tags));
  TRY(form.strings("manifest.author_dids", core.author_dids));
  if (const std::string_view fault = version_fault(core.semantic_version); !fault.empty()) {
    return refuse<kInvalidSemanticVersion>(core.semantic_version, fault);
  }
  TRY(form.license("manifest.spdx_license", core.spdx_license));
  TRY(form.sort_set("manifest.frames.ordinal", core.frames, &pb::PackFrameDescriptor::ordinal,
                    [](uint64_t ordinal) { return fmt::to_string(ordinal); }));
  for (const pb::PackFrameDescriptor& frame : core.frames) TRY(check_frame(frame));
  if (manifest.transport_hints) {
    TRY(form.nfc("manifest.transport_hints.update_descriptor_url",
                 manifest.transport_hints->update_descriptor_url));
  }
  return form.changed();
}

Result<> check_frame(const pb::PackFrameDescriptor& frame) {
  if (frame.digest.size() != 32) {
    return refuse<kInvalidDigestLength>("manifest.frames.digest", frame.digest.size());
  }
  const bool holds_records = frame.kind == pb::PackFrameKind::kRecords;
  if (!holds_records && frame.kind != pb::PackFrameKind::kCitations &&
      frame.kind != pb::PackFrameKind::kEvidence) {
    return refuse<kUnsupportedFrameKind>(frame.ordinal, std::to_underlying(frame.kind));
  }
  if (frame.record_count == 0) {
    return refuse<kInvalidManifestField>("frames.record_count", "must be non-zero");
  }
  const bool names_kind = frame.record_kind == pb::PackRecordKind::kNode ||
                          frame.record_kind == pb::PackRecordKind::kEdge;
  const bool is_bare_record = holds_records && frame.record_count == 1;
  if (is_bare_record ? !names_kind : frame.record_kind != pb::PackRecordKind::kUnspecified) {
    return refuse<kInvalidRecordKind>(frame.ordinal, std::to_underlying(frame.record_kind));
  }
  return {};
}

}  // namespace kelbrant::pack
