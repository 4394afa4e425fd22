// Two tiny models, "bert" and "xlm-roberta", with what other programs make of texts with them.
// testing/models/make_models.py tells how they came about.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/testing/test.h"
#include "inference/model/json.h"

namespace kelbrant::inference {

// The folder of a model, or that of all of them.
std::string test_model_folder(std::string_view name = "");

Json read_json_file(const std::string& path);

struct ExpectedTokens {
  Json variant;  // parts that replace those of the model's tokenizer.json
  std::vector<std::string> texts;
  std::vector<uint32_t> ids;
  std::vector<uint32_t> types;
  std::vector<float> embedding;  // of a single text, without a variant
  std::optional<float> score;    // of a pair, without a variant
};
std::vector<ExpectedTokens> expected_tokens(std::string_view model);

// A copy of a test model, to be changed.
class ModelCopy {
 public:
  explicit ModelCopy(std::string_view name);

  const std::string& folder() const { return dir_.path(); }
  Bytes read(std::string_view file) const;
  void write(std::string_view file, ByteView content) const;

  // Replaces `old`, which must occur once, by a text of the same length.
  void replace(std::string_view file, std::string_view old, std::string_view text) const;

 private:
  TempDir dir_;
};

}  // namespace kelbrant::inference
