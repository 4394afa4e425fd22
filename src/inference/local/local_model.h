// A model that runs on this machine: the folder with its `config.json`, `tokenizer.json` and
// `model.safetensors`, in memory.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "inference/local/encoder.h"
#include "inference/local/tokenizer.h"
#include "inference/model/backend.h"
#include "inference/model/weights.h"

namespace kelbrant::inference {

// Any thread may use it.
class LocalModel : public LoadedModel {
 public:
  // All who load the same folder share one model, as long as any of them keeps it. The error is a
  // text for the operator.
  static kelbrant::Result<std::shared_ptr<const LocalModel>, std::string> load(
      const std::string& folder);

  // Whether the model itself ranks pairs of texts.
  bool is_cross_encoder() const { return encoder_.has_head(); }

  // Both add the number of tokens that the model has read to `tokens`.
  Result<std::vector<Embedding>> embed(const std::vector<std::string>& texts,
                                       const CallOptions& options, uint64_t& tokens) const;
  Result<std::vector<float>> rerank(std::string_view query,
                                    const std::vector<std::string>& documents,
                                    const CallOptions& options, uint64_t& tokens) const;

 private:
  LocalModel(Tokenizer tokenizer, Encoder encoder);
  static kelbrant::Result<std::shared_ptr<const LocalModel>, std::string> read(
      const std::string& folder);

  // Calls `pass` for one batch after another, each of which takes a fraction of a second.
  Result<> in_passes(
      size_t count, const CallOptions& options, uint64_t& tokens,
      FunctionRef<Tokens(size_t index)> encode,
      FunctionRef<void(std::span<const Tokens> texts, const Processor::Turn& turn)> pass) const;

  const Tokenizer tokenizer_;
  const Encoder encoder_;
  const size_t limit_;  // tokens of a text
};

}  // namespace kelbrant::inference
