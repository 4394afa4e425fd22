#include "inference/local/tokenizer.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>
#include <unicode/uchar.h>

#include "base/text/utf8.h"
#include "inference/model/json.h"

namespace kelbrant::inference {
namespace {

bool is_set(const Json& object, std::string_view name) {
  const Json* const value = find_member(object, name);
  return value != nullptr && *value == true;
}

bool is_word_character(char32_t c) {
  return u_isalnum(static_cast<UChar32>(c)) || c == '_' ||
         (U_GET_GC_MASK(static_cast<UChar32>(c)) & (U_GC_M_MASK | U_GC_PC_MASK)) != 0;
}

size_t last_character(std::string_view text) {
  size_t at = text.size() - 1;
  while (at > 0 && (text[at] & 0xc0) == 0x80) --at;
  return at;
}

bool begins_word(std::string_view text) {
  return !text.empty() && is_word_character(take_code_point(text));
}

bool ends_word(std::string_view text) {
  return !text.empty() && begins_word(text.substr(last_character(text)));
}

size_t blanks_before(std::string_view text) {
  size_t size = 0;
  while (size < text.size()) {
    const std::string_view rest = text.substr(0, text.size() - size);
    std::string_view last = rest.substr(last_character(rest));
    const size_t width = last.size();
    if (!is_white_space(take_code_point(last))) break;
    size += width;
  }
  return size;
}

size_t blanks_after(std::string_view text) {
  std::string_view rest = text;
  while (!rest.empty()) {
    std::string_view next = rest;
    if (!is_white_space(take_code_point(next))) break;
    rest = next;
  }
  return text.size() - rest.size();
}

}  // namespace

Read<Tokenizer> Tokenizer::parse(std::string_view json) {
  const Json file = TRY(parse_json(json));
  const auto part = [&](std::string_view name) {
    const Json* const found = find_member(file, name);
    return found == nullptr ? Json() : *found;
  };
  Tokenizer tokenizer;
  tokenizer.normalize_ = TRY(read_normalizer(part("normalizer")));
  tokenizer.split_ = TRY(read_pre_tokenizer(part("pre_tokenizer")));
  tokenizer.vocabulary_ = TRY(read_vocabulary(part("model")));
  TRY(tokenizer.read_added_tokens(part("added_tokens")));
  TRY(tokenizer.read_frames(part("post_processor")));
  return tokenizer;
}

Read<> Tokenizer::read_added_tokens(const Json& tokens) {
  if (tokens.is_null()) return {};
  if (!tokens.is_array()) return fail(std::string("added_tokens is no list"));
  for (const Json& token : tokens) {
    const Json* const id = find_member(token, "id");
    const auto number = id == nullptr ? std::nullopt : id_in(*id);
    AddedToken added{.content = text_at(token, {"content"}).value_or(""),
                     .id = number.value_or(0),
                     .single_word = is_set(token, "single_word"),
                     .takes_blanks_before = is_set(token, "lstrip"),
                     .takes_blanks_after = is_set(token, "rstrip")};
    if (!number) return fail(fmt::format("the added token \"{}\" has no id", added.content));
    const bool is_normalized = is_set(token, "normalized");
    if (is_normalized) {
      Piece content{added.content};
      normalize_(content);
      added.content = std::move(content.text);
    }
    if (added.content.empty()) continue;
    (is_normalized ? normalized_tokens_ : literal_tokens_).push_back(std::move(added));
  }
  const auto size = [](const AddedToken& token) { return token.content.size(); };
  std::ranges::stable_sort(literal_tokens_, std::greater(), size);
  std::ranges::stable_sort(normalized_tokens_, std::greater(), size);
  return {};
}

Read<> Tokenizer::read_frames(const Json& processor) {
  const Slot first{.text = 0};
  const Slot second{.text = 1, .type = 1};
  if (processor.is_null()) {
    frames_ = {Frame{first}, Frame{first, second}};
    return {};
  }
  const std::string type = type_of(processor);
  if (type == "Sequence") {
    const Json* const steps = find_member(processor, "processors");
    if (steps == nullptr || !steps->is_array() || steps->size() != 1) {
      return fail(std::string("a Sequence of several post-processors is not supported"));
    }
    return read_frames(steps->front());
  }
  if (type == "TemplateProcessing") {
    frames_[0] = TRY(read_frame(processor, "single"));
    frames_[1] = TRY(read_frame(processor, "pair"));
    return {};
  }
  const bool is_roberta = type == "RobertaProcessing";
  if (!is_roberta && type != "BertProcessing") {
    return fail(fmt::format("the post-processor {} is not supported", type));
  }
  const auto token = [&](const char* name) -> Read<Slot> {
    const Json* const pair = find_member(processor, name);
    const auto id =
        pair != nullptr && pair->is_array() && pair->size() == 2 ? id_in((*pair)[1]) : std::nullopt;
    if (!id) return fail(fmt::format("{} without a valid \"{}\"", type, name));
    return Slot{.ids = {*id}};
  };
  const Slot begin = TRY(token("cls"));
  const Slot end = TRY(token("sep"));
  frames_[0] = {begin, first, end};
  if (is_roberta) {
    frames_[1] = {begin, first, end, end, {.text = 1}, end};
  } else {
    frames_[1] = {begin, first, end, second, {.ids = end.ids, .type = 1}};
  }
  return {};
}

Read<Tokenizer::Frame> Tokenizer::read_frame(const Json& processor, std::string_view name) const {
  const auto broken = [&] {
    return fail(fmt::format("TemplateProcessing: \"{}\" is broken", name));
  };
  const Json* const slots = find_member(processor, name);
  const Json* const tokens = find_member(processor, "special_tokens");
  if (slots == nullptr || !slots->is_array()) return broken();
  Frame frame;
  std::array<int, 2> uses{};
  for (const Json& slot : *slots) {
    const Json* const text = find_member(slot, "Sequence");
    const Json* const token = find_member(slot, "SpecialToken");
    const Json* const what = text != nullptr ? text : token;
    if (what == nullptr) return broken();
    const std::string id = text_at(*what, {"id"}).value_or("");
    Slot made;
    const Json* const type = find_member(*what, "type_id");
    made.type = type == nullptr ? 0 : id_in(*type).value_or(0);
    if (text != nullptr) {
      if (id != "A" && id != "B") return broken();
      made.text = id == "A" ? 0 : 1;
      ++uses[static_cast<size_t>(made.text)];
    } else {
      const Json* const known = tokens == nullptr ? nullptr : find_member(*tokens, id);
      const Json* const ids = known == nullptr ? nullptr : find_member(*known, "ids");
      if (ids == nullptr || !ids->is_array()) return broken();
      for (const Json& each : *ids) {
        const auto number = id_in(each);
        if (!number) return broken();
        made.ids.push_back(*number);
      }
    }
    frame.push_back(std::move(made));
  }
  if (uses[0] != 1 || uses[1] != (name == "pair" ? 1 : 0)) return broken();
  return frame;
}

// Appends the ids of the added tokens in the text, and calls `visit(offset, part)` for each part
// between them.
template <typename Visit>
void Tokenizer::cut_out(std::string_view text, const std::vector<AddedToken>& tokens,
                        std::vector<TokenId>& ids, Visit visit) {
  size_t begin = 0;  // of the part that no token has taken
  size_t at = 0;
  const auto is_first_byte = [&] {
    std::array<bool, 256> is_first{};
    for (const AddedToken& token : tokens) is_first[static_cast<uint8_t>(token.content[0])] = true;
    return is_first;
  }();
  while (at < text.size()) {
    const std::string_view rest = text.substr(at);
    const auto token = !is_first_byte[static_cast<uint8_t>(rest[0])]
                           ? tokens.end()
                           : std::ranges::find_if(tokens, [&](const AddedToken& candidate) {
                               return rest.starts_with(candidate.content);
                             });
    if (token == tokens.end()) {
      ++at;
      continue;
    }
    size_t token_begin = at;
    size_t token_end = at + token->content.size();
    at = token_end;
    if (token->single_word &&
        (ends_word(text.substr(0, token_begin)) || begins_word(text.substr(token_end)))) {
      continue;
    }
    if (token->takes_blanks_before) {
      token_begin -= blanks_before(text.substr(begin, token_begin - begin));
    }
    if (token->takes_blanks_after) token_end += blanks_after(text.substr(token_end));
    if (token_begin > begin) visit(begin, text.substr(begin, token_begin - begin));
    ids.push_back(token->id);
    begin = at = token_end;
  }
  if (begin < text.size()) visit(begin, text.substr(begin));
}

std::vector<TokenId> Tokenizer::tokenize_all(std::string_view text) const {
  std::vector<TokenId> ids;
  cut_out(text, literal_tokens_, ids, [&](size_t offset, std::string_view part) {
    Piece piece{std::string(part), offset == 0};
    normalize_(piece);
    cut_out(piece.text, normalized_tokens_, ids, [&](size_t within, std::string_view words) {
      for (const Piece& word : split_({std::string(words), piece.at_start && within == 0})) {
        vocabulary_->append_ids(word.text, ids);
      }
    });
  });
  return ids;
}

std::vector<TokenId> Tokenizer::tokenize(std::string_view text, size_t limit) const {
  // A long text is read only as far as needed. It is cut between words, which changes no token
  // before the cut.
  for (size_t size = 64 + 8 * limit;; size *= 4) {
    const size_t cut = size < text.size() ? text.find_first_of(" \n", size) : std::string::npos;
    std::vector<TokenId> ids = tokenize_all(utf8_lossy(text.substr(0, cut)));
    if (cut != std::string::npos && ids.size() < limit) continue;
    if (ids.size() > limit) ids.resize(limit);
    return ids;
  }
}

Tokens Tokenizer::framed(const Frame& frame, const std::array<std::vector<TokenId>, 2>& texts) {
  Tokens tokens;
  for (const Slot& slot : frame) {
    const auto& ids = slot.text < 0 ? slot.ids : texts[static_cast<size_t>(slot.text)];
    tokens.ids.insert(tokens.ids.end(), ids.begin(), ids.end());
    tokens.types.resize(tokens.ids.size(), slot.type);
  }
  return tokens;
}

Tokens Tokenizer::encode(std::string_view text, size_t limit) const {
  const size_t room = limit - std::min(limit, frame_size(false));
  return framed(frames_[0], {tokenize(text, room), {}});
}

Tokens Tokenizer::encode_pair(std::string_view first, std::string_view second, size_t limit) const {
  const size_t room = limit - std::min(limit, frame_size(true));
  std::array texts{tokenize(first, room), tokenize(second, room)};
  const bool is_first_longer = texts[0].size() > texts[1].size();
  std::vector<TokenId>& longer = texts[is_first_longer ? 0 : 1];
  std::vector<TokenId>& shorter = texts[is_first_longer ? 1 : 0];
  if (longer.size() + shorter.size() > room) {
    shorter.resize(std::min(shorter.size(), room / 2));
    longer.resize(room - shorter.size());
  }
  return framed(frames_[1], texts);
}

TokenId Tokenizer::largest_id() const {
  TokenId largest = vocabulary_->largest_id();
  for (const auto* tokens : {&literal_tokens_, &normalized_tokens_}) {
    for (const AddedToken& token : *tokens) largest = std::max(largest, token.id);
  }
  for (const Frame& frame : frames_) {
    for (const Slot& slot : frame) {
      for (const TokenId id : slot.ids) largest = std::max(largest, id);
    }
  }
  return largest;
}

uint32_t Tokenizer::largest_type() const {
  uint32_t largest = 0;
  for (const Frame& frame : frames_) {
    for (const Slot& slot : frame) largest = std::max(largest, slot.type);
  }
  return largest;
}

size_t Tokenizer::frame_size(bool is_pair) const {
  size_t size = 0;
  for (const Slot& slot : frames_[is_pair ? 1 : 0]) size += slot.ids.size();
  return size;
}

}  // namespace kelbrant::inference
