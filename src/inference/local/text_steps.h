// What happens to a text before it is looked up in a vocabulary: it is normalised, and split into
// words. Both follow the steps that a tokenizer file names; a step that is not built is refused.

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/result.h"
#include "inference/model/json_fwd.h"

namespace kelbrant::inference {

struct Piece {
  std::string text;
  bool at_start = false;  // begins with the first character of the whole text
};

// A part of a model's file, or why it cannot be used.
template <typename T = void>
using Read = kelbrant::Result<T, std::string>;

using Normalizer = std::function<void(Piece& piece)>;
using PreTokenizer = std::function<std::vector<Piece>(Piece piece)>;

// Null stands for no steps at all.
Read<Normalizer> read_normalizer(const Json& step);
Read<PreTokenizer> read_pre_tokenizer(const Json& step);

// The type of a component, or "no type".
std::string type_of(const Json& component);

bool is_white_space(char32_t c);

}  // namespace kelbrant::inference
