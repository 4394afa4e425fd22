#include "inference/local/text_steps.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include <fmt/core.h>
// Both libraries have a type of the name UChar.
#define ONIG_ESCAPE_UCHAR_COLLISION
#include <oniguruma.h>
#include <unicode/uchar.h>

#include "base/text/normal_form.h"
#include "base/text/utf8.h"
#include "inference/local/character_map.h"
#include "inference/model/json.h"

namespace kelbrant::inference {
namespace {

bool flag(const Json& step, std::string_view name, bool otherwise) {
  const Json* const value = find_member(step, name);
  return value != nullptr && value->is_boolean() ? value->get<bool>() : otherwise;
}

bool has_category(char32_t c, uint32_t mask) {
  return (U_GET_GC_MASK(static_cast<UChar32>(c)) & mask) != 0;
}

// Puts in place of each character what `replace(character, out)` appends.
template <typename Replace>
void replace_each(std::string& text, Replace replace) {
  std::string out;
  out.reserve(text.size());
  for (std::string_view rest = text; !rest.empty();) replace(take_code_point(rest), out);
  text = std::move(out);
}

void lower(std::string& text) {
  replace_each(text, [](char32_t c, std::string& out) {
    append_code_point(out, static_cast<char32_t>(u_tolower(static_cast<UChar32>(c))));
    if (c == U'İ') append_code_point(out, U'\u0307');  // the one that becomes two characters
  });
}

void erase(std::string& text, uint32_t categories) {
  replace_each(text, [categories](char32_t c, std::string& out) {
    if (!has_category(c, categories)) append_code_point(out, c);
  });
}

// Those that BERT was trained with, gap included.
bool is_chinese(char32_t c) {
  return (c >= 0x4E00 && c <= 0x9FFF) || (c >= 0x3400 && c <= 0x4DBF) ||
         (c >= 0x20000 && c <= 0x2A6DF) || (c >= 0x2A700 && c <= 0x2B73F) ||
         (c >= 0x2B740 && c <= 0x2B81F) || (c >= 0x2B920 && c <= 0x2CEAF) ||
         (c >= 0xF900 && c <= 0xFAFF) || (c >= 0x2F800 && c <= 0x2FA1F);
}

void clean(std::string& text) {
  constexpr uint32_t kOther = U_GC_CC_MASK | U_GC_CF_MASK | U_GC_CO_MASK | U_GC_CS_MASK;
  replace_each(text, [](char32_t c, std::string& out) {
    const bool is_blank = c == '\t' || c == '\n' || c == '\r';
    if (!is_blank && (c == 0xFFFD || has_category(c, kOther))) return;
    append_code_point(out, is_white_space(c) ? U' ' : c);
  });
}

Normalizer bert_normalizer(const Json& step) {
  const bool cleans = flag(step, "clean_text", true);
  const bool spaces = flag(step, "handle_chinese_chars", true);
  const bool lowers = flag(step, "lowercase", true);
  const bool strips = flag(step, "strip_accents", lowers);
  return [=](Piece& piece) {
    std::string& text = piece.text;
    if (cleans) clean(text);
    if (spaces) {
      replace_each(text, [](char32_t c, std::string& out) {
        const std::string_view around = is_chinese(c) ? " " : "";
        out += around;
        append_code_point(out, c);
        out += around;
      });
    }
    if (strips) {
      text = to_normal_form(text, NormalForm::kD);
      erase(text, U_GC_MN_MASK);
    }
    if (lowers) lower(text);
  };
}

Normalizer strip(const Json& step) {
  const bool left = flag(step, "strip_left", true);
  const bool right = flag(step, "strip_right", true);
  return [=](Piece& piece) {
    const std::string_view text = piece.text;
    size_t begin = text.size();
    size_t end = 0;  // after the last character that is no white space
    for (std::string_view rest = text; !rest.empty();) {
      const size_t at = text.size() - rest.size();
      if (is_white_space(take_code_point(rest))) continue;
      begin = std::min(begin, at);
      end = text.size() - rest.size();
    }
    if (!left) begin = 0;
    if (!right || end < begin) end = text.size();
    if (begin > 0) piece.at_start = false;
    piece.text = std::string(text.substr(begin, end - begin));
  };
}

struct PatternDeleter {
  void operator()(regex_t* pattern) const { onig_free(pattern); }
};
using Pattern = std::shared_ptr<regex_t>;

Read<Pattern> compile(const std::string& source) {
  static const bool is_ready = [] {
    OnigEncoding encodings[] = {ONIG_ENCODING_UTF8};
    return onig_initialize(encodings, 1) == ONIG_NORMAL;
  }();
  INVARIANT(is_ready, "Oniguruma starts");
  const auto* const begin = reinterpret_cast<const OnigUChar*>(source.data());
  regex_t* pattern = nullptr;
  OnigErrorInfo error;
  const int status = onig_new(&pattern, begin, begin + source.size(), ONIG_OPTION_NONE,
                              ONIG_ENCODING_UTF8, ONIG_SYNTAX_RUBY, &error);
  if (status != ONIG_NORMAL) return fail(std::string("Replace with a pattern that is not valid"));
  return Pattern(pattern, PatternDeleter());
}

// A replacement for several characters counts as the last of them, and so is not at the start.
void note_replaced(Piece& piece, size_t at, std::string_view match, std::string_view content) {
  if (at > 0) return;
  take_code_point(match);
  if (!match.empty() || content.empty()) piece.at_start = false;
}

void replace_matches(Piece& piece, regex_t& pattern, const std::string& content) {
  std::string& text = piece.text;
  const auto* const begin = reinterpret_cast<const OnigUChar*>(text.data());
  const auto* const end = begin + text.size();
  const std::unique_ptr<OnigRegion, void (*)(OnigRegion*)> found(
      onig_region_new(), [](OnigRegion* region) { onig_region_free(region, 1); });
  std::string out;
  size_t kept = 0;
  for (size_t at = 0; at < text.size();) {
    if (onig_search(&pattern, begin, end, begin + at, end, found.get(), ONIG_OPTION_NONE) < 0)
      break;
    const auto match = static_cast<size_t>(found->beg[0]);
    const auto after = static_cast<size_t>(found->end[0]);
    if (after == match) {  // nothing to replace
      std::string_view rest = std::string_view(text).substr(match);
      if (rest.empty()) break;
      take_code_point(rest);
      at = text.size() - rest.size();
      continue;
    }
    note_replaced(piece, match, std::string_view(text).substr(match, after - match), content);
    out.append(text, kept, match - kept).append(content);
    kept = at = after;
  }
  text = out.append(text, kept);
}

Read<Normalizer> replace(const Json& step) {
  const std::string content = text_at(step, {"content"}).value_or("");
  const auto literal = text_at(step, {"pattern", "String"});
  if (literal && !literal->empty()) {
    return [literal = *literal, content](Piece& piece) {
      std::string out;
      size_t kept = 0;
      for (size_t at = 0; (at = piece.text.find(literal, at)) != std::string::npos;) {
        note_replaced(piece, at, literal, content);
        out.append(piece.text, kept, at - kept).append(content);
        kept = at += literal.size();
      }
      piece.text = out.append(piece.text, kept);
    };
  }
  const auto source = text_at(step, {"pattern", "Regex"});
  if (!source) return fail(std::string("Replace without a pattern"));
  return [pattern = TRY(compile(*source)), content](Piece& piece) {
    replace_matches(piece, *pattern, content);
  };
}

// The members of a "Sequence", whose list has another name for each kind of step.
template <typename Step>
Read<std::vector<Step>> read_all(const Json& sequence, std::string_view list,
                                 Read<Step> (*read)(const Json&)) {
  const Json* const steps = find_member(sequence, list);
  if (steps == nullptr || !steps->is_array()) return fail(fmt::format("Sequence without {}", list));
  std::vector<Step> all;
  for (const Json& step : *steps) all.push_back(TRY(read(step)));
  return all;
}

bool is_punctuation(char32_t c) {
  const bool is_ascii_symbol = c < 0x80 && has_category(c, U_GC_S_MASK);
  return is_ascii_symbol || has_category(c, U_GC_P_MASK);
}

// Words end at white space, which is dropped, and where `stands_alone`.
template <typename StandsAlone>
std::vector<Piece> split(const Piece& piece, StandsAlone stands_alone) {
  std::vector<Piece> words;
  const std::string_view text = piece.text;
  size_t begin = 0;
  const auto end_word = [&](size_t end) {
    if (end > begin) {
      words.push_back({std::string(text.substr(begin, end - begin)), piece.at_start && begin == 0});
    }
    begin = end;
  };
  for (std::string_view rest = text; !rest.empty();) {
    const size_t at = text.size() - rest.size();
    const char32_t c = take_code_point(rest);
    const size_t after = text.size() - rest.size();
    if (is_white_space(c)) {
      end_word(at);
      begin = after;
    } else if (stands_alone(c)) {
      end_word(at);
      end_word(after);
    }
  }
  end_word(text.size());
  return words;
}

// Marks the beginnings of words with a character that takes the place of blanks.
Read<PreTokenizer> metaspace(const Json& step) {
  const std::string mark = text_at(step, {"replacement"}).value_or("▁");
  if (mark.empty()) return fail(std::string("Metaspace without a replacement"));
  const std::string scheme =
      text_at(step, {"prepend_scheme"})
          .value_or(flag(step, "add_prefix_space", true) ? "always" : "never");
  if (scheme != "always" && scheme != "first" && scheme != "never") {
    return fail(fmt::format("Metaspace with the prepend_scheme \"{}\"", scheme));
  }
  const bool splits = flag(step, "split", true);
  return [=](Piece piece) {
    std::string text;
    for (const char c : piece.text) c == ' ' ? text += mark : text += c;
    const bool is_marked = scheme == "always" || (scheme == "first" && piece.at_start);
    if (is_marked && !text.empty() && !text.starts_with(mark)) text.insert(0, mark);
    std::vector<Piece> words;
    for (size_t begin = 0; begin < text.size();) {
      const size_t next = splits ? text.find(mark, begin + 1) : std::string::npos;
      const size_t end = std::min(next, text.size());
      words.push_back({text.substr(begin, end - begin), piece.at_start && begin == 0});
      begin = end;
    }
    return words;
  };
}

}  // namespace

bool is_white_space(char32_t c) { return u_isUWhiteSpace(static_cast<UChar32>(c)); }

std::string type_of(const Json& component) {
  return text_at(component, {"type"}).value_or("no type");
}

kelbrant::Result<Normalizer, std::string> read_normalizer(const Json& step) {
  if (step.is_null()) return [](Piece&) {};
  const std::string type = type_of(step);
  if (type == "Sequence") {
    return [steps = TRY(read_all(step, "normalizers", read_normalizer))](Piece& piece) {
      for (const Normalizer& normalizer : steps) normalizer(piece);
    };
  }
  if (type == "BertNormalizer") return bert_normalizer(step);
  if (type == "Precompiled") {
    const auto packed = text_at(step, {"precompiled_charsmap"});
    return [map = TRY(CharacterMap::parse(packed.value_or("")))](Piece& piece) {
      piece.text = map.normalize(piece.text);
    };
  }
  if (type == "Replace") return replace(step);
  if (type == "Strip") return strip(step);
  if (type == "Lowercase") return [](Piece& piece) { lower(piece.text); };
  if (type == "StripAccents") return [](Piece& piece) { erase(piece.text, U_GC_M_MASK); };
  for (const auto& [name, form] : {std::pair("NFC", NormalForm::kC),
                                   {"NFD", NormalForm::kD},
                                   {"NFKC", NormalForm::kKC},
                                   {"NFKD", NormalForm::kKD}}) {
    if (type != name) continue;
    return [form](Piece& piece) { piece.text = to_normal_form(piece.text, form); };
  }
  return fail(fmt::format("the normalizer {} is not supported", type));
}

kelbrant::Result<PreTokenizer, std::string> read_pre_tokenizer(const Json& step) {
  if (step.is_null()) return [](Piece piece) { return std::vector{std::move(piece)}; };
  const std::string type = type_of(step);
  if (type == "Sequence") {
    return [steps = TRY(read_all(step, "pretokenizers", read_pre_tokenizer))](Piece piece) {
      std::vector<Piece> words{std::move(piece)};
      for (const PreTokenizer& pre_tokenizer : steps) {
        std::vector<Piece> parts;
        for (Piece& word : words) {
          for (Piece& part : pre_tokenizer(std::move(word))) parts.push_back(std::move(part));
        }
        words = std::move(parts);
      }
      return words;
    };
  }
  if (type == "BertPreTokenizer") {
    return [](const Piece& piece) { return split(piece, is_punctuation); };
  }
  if (type == "WhitespaceSplit") {
    return [](const Piece& piece) { return split(piece, [](char32_t) { return false; }); };
  }
  if (type == "Metaspace") return metaspace(step);
  return fail(fmt::format("the pre-tokenizer {} is not supported", type));
}

}  // namespace kelbrant::inference
