// The part of a tokenizer that turns a word into the ids that a model knows.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "inference/model/json_fwd.h"

namespace kelbrant::inference {

using TokenId = uint32_t;

class Vocabulary {
 public:
  virtual ~Vocabulary() = default;

  virtual void append_ids(std::string_view word, std::vector<TokenId>& ids) const = 0;
  virtual TokenId largest_id() const = 0;
};

// WordPiece or Unigram; the error names what cannot be used.
kelbrant::Result<std::unique_ptr<const Vocabulary>, std::string> read_vocabulary(const Json& model);

// Nothing unless it is a whole number that fits.
std::optional<TokenId> id_in(const Json& value);

}  // namespace kelbrant::inference
