#include "inference/local/vocabulary.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <unordered_map>
#include <utility>

#include <fmt/core.h>

#include "base/text/utf8.h"
#include "inference/local/text_steps.h"
#include "inference/model/json.h"

namespace kelbrant::inference {
namespace {

size_t first_character_size(std::string_view text) {
  std::string_view rest = text;
  take_code_point(rest);
  return text.size() - rest.size();
}

// Takes the longest piece that a word begins with, then the longest of the rest, and so on.
class WordPiece : public Vocabulary {
 public:
  static Read<std::unique_ptr<const Vocabulary>> read(const Json& model) {
    auto vocabulary = std::make_unique<WordPiece>();
    const Json* const ids = find_member(model, "vocab");
    if (ids == nullptr || !ids->is_object()) return fail(std::string("WordPiece without a vocab"));
    for (const auto& [piece, id] : ids->items()) {
      const auto number = id_in(id);
      if (!number) return fail(fmt::format("the id of the token \"{}\" is no id", piece));
      vocabulary->ids_.emplace(piece, *number);
      vocabulary->largest_ = std::max(vocabulary->largest_, *number);
      vocabulary->longest_ = std::max(vocabulary->longest_, piece.size());
    }
    const std::string unknown = text_at(model, {"unk_token"}).value_or("[UNK]");
    const auto found = vocabulary->ids_.find(unknown);
    if (found == vocabulary->ids_.end()) {
      return fail(fmt::format("the vocab has no \"{}\", the token of unknown words", unknown));
    }
    vocabulary->unknown_ = found->second;
    vocabulary->continuing_ = text_at(model, {"continuing_subword_prefix"}).value_or("##");
    if (const uint64_t most = count_at(model, {"max_input_chars_per_word"}); most > 0) {
      vocabulary->max_characters_ = most;
    }
    return vocabulary;
  }

  void append_ids(std::string_view word, std::vector<TokenId>& ids) const override {
    const size_t before = ids.size();
    size_t characters = 0;
    for (std::string_view rest = word; !rest.empty() && characters <= max_characters_;) {
      take_code_point(rest);
      ++characters;
    }
    std::string piece;
    while (!word.empty() && characters <= max_characters_) {
      const size_t prefix = ids.size() == before ? 0 : continuing_.size();
      piece.assign(continuing_, 0, prefix).append(word.substr(0, longest_));
      auto found = ids_.find(piece);
      while (found == ids_.end() && piece.size() > prefix + 1) {
        piece.pop_back();  // half a character is in no vocabulary
        found = ids_.find(piece);
      }
      if (found == ids_.end()) break;
      ids.push_back(found->second);
      word.remove_prefix(piece.size() - prefix);
    }
    if (word.empty()) return;
    ids.resize(before);
    ids.push_back(unknown_);
  }

  TokenId largest_id() const override { return largest_; }

 private:
  std::unordered_map<std::string, TokenId> ids_;
  size_t longest_ = 0;  // in bytes
  TokenId largest_ = 0;
  TokenId unknown_ = 0;
  std::string continuing_;
  size_t max_characters_ = 100;
};

// Splits a word into the pieces whose scores have the largest sum.
class Unigram : public Vocabulary {
 public:
  static Read<std::unique_ptr<const Vocabulary>> read(const Json& model) {
    auto vocabulary = std::make_unique<Unigram>();
    const Json* const entries = find_member(model, "vocab");
    const Json* const unknown = find_member(model, "unk_id");
    const Json* const bytes = find_member(model, "byte_fallback");
    if (bytes != nullptr && *bytes == true) {
      return fail(std::string("Unigram with byte_fallback is not supported"));
    }
    if (entries == nullptr || !entries->is_array() || entries->empty()) {
      return fail(std::string("Unigram without a vocab"));
    }
    std::vector<Entry>& pieces = vocabulary->pieces_;
    double worst = std::numeric_limits<double>::max();
    for (const Json& entry : *entries) {
      if (!entry.is_array() || entry.size() != 2 || !entry[0].is_string() ||
          !entry[1].is_number()) {
        return fail(fmt::format("entry {} of the vocab is no token with a score", pieces.size()));
      }
      const auto score = entry[1].get<double>();
      pieces.push_back({entry[0].get<std::string>(), static_cast<TokenId>(pieces.size()), score});
      worst = std::min(worst, score);
    }
    vocabulary->largest_ = static_cast<TokenId>(pieces.size() - 1);
    const auto unknown_id = unknown == nullptr ? std::nullopt : id_in(*unknown);
    if (!unknown_id || *unknown_id > vocabulary->largest_) {
      return fail(std::string("Unigram without a valid unk_id"));
    }
    vocabulary->unknown_ = *unknown_id;
    constexpr double kPenalty = 10;
    vocabulary->unknown_score_ = worst - kPenalty;
    std::ranges::sort(pieces, {}, [](const Entry& entry) -> auto& { return entry.piece; });
    return vocabulary;
  }

  void append_ids(std::string_view word, std::vector<TokenId>& ids) const override {
    struct Best {
      double score = -std::numeric_limits<double>::infinity();
      size_t begin = 0;
      TokenId id = 0;
    };
    std::vector<Best> best(word.size() + 1);  // of the pieces that end at each byte
    best[0].score = 0;
    const auto offer = [&](size_t begin, size_t end, double score, TokenId id) {
      score += best[begin].score;
      if (score > best[end].score) best[end] = {score, begin, id};
    };
    for (size_t begin = 0; begin < word.size();) {
      const std::string_view rest = word.substr(begin);
      const size_t character = first_character_size(rest);
      bool is_known = false;
      for_each_prefix(rest, [&](const Entry& entry) {
        is_known |= entry.piece.size() == character;
        offer(begin, begin + entry.piece.size(), entry.score, entry.id);
      });
      if (!is_known) offer(begin, begin + character, unknown_score_, unknown_);
      begin += character;
    }
    const auto first = static_cast<ptrdiff_t>(ids.size());
    for (size_t end = word.size(); end > 0; end = best[end].begin) {
      const TokenId id = best[end].id;
      const bool continues = id == unknown_ && std::ssize(ids) > first && ids.back() == unknown_;
      if (!continues) ids.push_back(id);
    }
    std::reverse(ids.begin() + first, ids.end());
  }

  TokenId largest_id() const override { return largest_; }

 private:
  struct Entry {
    std::string piece;
    TokenId id;
    double score;
  };

  // Narrows the sorted pieces down, one byte of the text after another.
  template <typename Visit>
  void for_each_prefix(std::string_view text, Visit visit) const {
    auto begin = pieces_.begin();
    auto end = pieces_.end();
    for (size_t depth = 0; depth < text.size() && begin != end; ++depth) {
      const auto byte = static_cast<uint8_t>(text[depth]);
      const auto byte_of = [depth](const Entry& entry) {
        return entry.piece.size() > depth ? static_cast<uint8_t>(entry.piece[depth]) : -1;
      };
      begin = std::partition_point(begin, end, [&](auto& entry) { return byte_of(entry) < byte; });
      end = std::partition_point(begin, end, [&](auto& entry) { return byte_of(entry) == byte; });
      if (begin != end && begin->piece.size() == depth + 1) visit(*begin);
    }
  }

  std::vector<Entry> pieces_;
  TokenId largest_ = 0;
  TokenId unknown_ = 0;
  double unknown_score_ = 0;
};

}  // namespace

std::optional<TokenId> id_in(const Json& value) {
  if (!value.is_number_unsigned()) return std::nullopt;
  const auto number = value.get<uint64_t>();
  if (number > std::numeric_limits<int32_t>::max()) return std::nullopt;
  return static_cast<TokenId>(number);
}

kelbrant::Result<std::unique_ptr<const Vocabulary>, std::string> read_vocabulary(
    const Json& model) {
  std::string type = type_of(model);
  // Older files leave the type out.
  if (find_member(model, "type") == nullptr && find_member(model, "max_input_chars_per_word")) {
    type = "WordPiece";
  }
  if (type == "WordPiece") return WordPiece::read(model);
  if (type == "Unigram") return Unigram::read(model);
  return fail(fmt::format("the tokenizer model {} is not supported", type));
}

}  // namespace kelbrant::inference
