// A transformer encoder of the BERT family, with the weights and the `config.json` of a published
// model.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "inference/local/processor.h"
#include "inference/local/tensor_file.h"
#include "inference/local/tokenizer.h"

namespace kelbrant::inference {

// What a `config.json` says; the error names what cannot be used.
struct EncoderConfig {
  static kelbrant::Result<EncoderConfig, std::string> parse(std::string_view json);

  bool is_roberta = false;  // else BERT
  size_t words = 0;
  size_t positions = 0;  // that a text can have
  size_t first_position = 0;
  size_t types = 0;
  size_t width = 0;
  size_t inner_width = 0;
  size_t heads = 0;
  size_t layers = 0;
  float epsilon = 0;
};

// Any thread may use it.
class Encoder {
 public:
  static kelbrant::Result<Encoder, std::string> load(const EncoderConfig& config,
                                                     const TensorFile& weights);

  const EncoderConfig& config() const { return config_; }

  // Whether it ranks pairs of texts.
  bool has_head() const { return head_.has_value(); }

  // Memory that the passes of one call share.
  struct Workspace {
    std::vector<float> states;
    std::vector<float> attended;
    std::vector<float> added;
    std::vector<float> wide;
  };

  // The mean of each text's last states, at length 1. A text has 1 to `positions` tokens.
  std::vector<std::vector<float>> embed(std::span<const Tokens> texts, Workspace& workspace,
                                        const Processor::Turn& turn) const;

  // With a head: how well each pair fits, from 0 to 1.
  std::vector<float> score(std::span<const Tokens> pairs, Workspace& workspace,
                           const Processor::Turn& turn) const;

 private:
  struct Linear {
    std::vector<float> weight;  // a row for each output
    std::vector<float> bias;
  };
  struct Norm {
    std::vector<float> weight;
    std::vector<float> bias;
  };
  struct Layer {
    Linear query_key_value;
    Linear attention_output;
    Norm attention_norm;
    Linear inner;
    Linear output;
    Norm output_norm;
  };
  struct Head {
    Linear dense;
    Linear output;
  };
  class Loader;
  class Pass;

  void norm(float* values, const float* residual, const Norm& norm) const;

  EncoderConfig config_;
  std::vector<float> words_;
  std::vector<float> positions_;
  std::vector<float> types_;
  Norm input_norm_;
  std::vector<Layer> layers_;
  std::optional<Head> head_;
};

}  // namespace kelbrant::inference
