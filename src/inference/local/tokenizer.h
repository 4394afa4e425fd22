// Turns texts into the numbers that a model was trained on, as the `tokenizer.json` beside its
// weights says. Another program must give the same ids for the same file.

#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inference/local/text_steps.h"
#include "inference/local/vocabulary.h"

namespace kelbrant::inference {

struct Tokens {
  std::vector<TokenId> ids;
  std::vector<uint32_t> types;  // which text of a pair each belongs to; as long as `ids`
};

// Any thread may use it.
class Tokenizer {
 public:
  // The error names what cannot be used.
  static kelbrant::Result<Tokenizer, std::string> parse(std::string_view json);

  // Truncates to `limit` tokens; of a pair, the longer text first. The time does not grow with the
  // part that is cut off, as long as there is white space.
  Tokens encode(std::string_view text, size_t limit) const;
  Tokens encode_pair(std::string_view first, std::string_view second, size_t limit) const;

  // The largest of all tokens that a text can give.
  TokenId largest_id() const;
  uint32_t largest_type() const;

  // Tokens that are added to every text, or pair of texts.
  size_t frame_size(bool is_pair) const;

 private:
  // A token that is found in the text itself, before the text is split.
  struct AddedToken {
    std::string content;
    TokenId id = 0;
    bool single_word = false;  // not inside a longer word
    bool takes_blanks_before = false;
    bool takes_blanks_after = false;
  };
  // A part of a `Frame`: the place of a text, or special tokens around it.
  struct Slot {
    int text = -1;
    std::vector<TokenId> ids;
    uint32_t type = 0;
  };
  using Frame = std::vector<Slot>;

  kelbrant::Result<void, std::string> read_added_tokens(const Json& tokens);
  kelbrant::Result<void, std::string> read_frames(const Json& processor);
  kelbrant::Result<Frame, std::string> read_frame(const Json& processor,
                                                  std::string_view name) const;

  template <typename Visit>
  static void cut_out(std::string_view text, const std::vector<AddedToken>& tokens,
                      std::vector<TokenId>& ids, Visit visit);
  std::vector<TokenId> tokenize(std::string_view text, size_t limit) const;
  std::vector<TokenId> tokenize_all(std::string_view text) const;
  static Tokens framed(const Frame& frame, const std::array<std::vector<TokenId>, 2>& texts);

  // Longest first.
  std::vector<AddedToken> literal_tokens_;
  std::vector<AddedToken> normalized_tokens_;  // looked for in the normalised text
  Normalizer normalize_;
  PreTokenizer split_;
  std::shared_ptr<const Vocabulary> vocabulary_;
  std::array<Frame, 2> frames_;  // of a single text, and of a pair
};

}  // namespace kelbrant::inference
