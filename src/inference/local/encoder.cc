#include "inference/local/encoder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include <fmt/core.h>
#include <oneapi/dnnl/dnnl.h>

#include "inference/local/kernels.h"
#include "inference/model/json.h"

namespace kelbrant::inference {
namespace {

// c += a * b, or a * transposed b. Each matrix is followed by the distance of its rows.
struct Matrix {
  const float* values;
  size_t stride;
};
void multiply(size_t rows, size_t columns, size_t inner, float factor, const Matrix& a,
              const Matrix& b, bool transposed, float* c, size_t stride, bool adds) {
  const auto size = [](size_t value) { return static_cast<dnnl_dim_t>(value); };
  const dnnl_status_t status = dnnl_sgemm('N', transposed ? 'T' : 'N', size(rows), size(columns),
                                          size(inner), factor, a.values, size(a.stride), b.values,
                                          size(b.stride), adds ? 1.0F : 0.0F, c, size(stride));
  INVARIANT(status == dnnl_success, "oneDNN multiplies matrices");
}

size_t parts_of(size_t size, size_t part) { return (size + part - 1) / part; }

}  // namespace

Read<EncoderConfig> EncoderConfig::parse(std::string_view json) {
  const Json file = TRY(parse_json(json));
  const auto text = [&](const char* name, std::string otherwise) {
    return text_at(file, {name}).value_or(std::move(otherwise));
  };
  const auto refuse = [](const char* name, const std::string& value) {
    return fail(fmt::format("the {} \"{}\" is not supported", name, value));
  };
  const std::string type = text("model_type", "");
  const std::string activation = text("hidden_act", "gelu");
  const std::string positions = text("position_embedding_type", "absolute");
  if (type != "bert" && type != "xlm-roberta") return refuse("model_type", type);
  if (activation != "gelu") return refuse("hidden_act", activation);
  if (positions != "absolute") return refuse("position_embedding_type", positions);

  EncoderConfig config{.is_roberta = type == "xlm-roberta"};
  constexpr uint64_t kMost = 1 << 24;
  for (const auto& [name, value] : std::initializer_list<std::pair<const char*, size_t*>>{
           {"vocab_size", &config.words},
           {"max_position_embeddings", &config.positions},
           {"type_vocab_size", &config.types},
           {"hidden_size", &config.width},
           {"intermediate_size", &config.inner_width},
           {"num_attention_heads", &config.heads},
           {"num_hidden_layers", &config.layers}}) {
    *value = count_at(file, {name});
    if (*value == 0 || *value > kMost) {
      return fail(fmt::format("{} is missing or out of range", name));
    }
  }
  if (config.width % config.heads != 0) {
    return fail(std::string("hidden_size is no multiple of num_attention_heads"));
  }
  config.epsilon = static_cast<float>(number_at(file, {"layer_norm_eps"}).value_or(1e-12));
  if (config.is_roberta) {
    // RoBERTa counts positions on from the id of the padding token.
    const Json* const pad = find_member(file, "pad_token_id");
    config.first_position = (pad == nullptr ? 1 : id_in(*pad).value_or(1)) + 1;
    if (config.first_position >= config.positions) {
      return fail(std::string("max_position_embeddings leaves no position after pad_token_id"));
    }
    config.positions -= config.first_position;
  }
  return config;
}

// Each part is read on its own: g++ 12 leaks the members of a braced list that `TRY` leaves
// half-way.
class Encoder::Loader {
 public:
  explicit Loader(const TensorFile& weights) : weights_(weights) {}

  Read<Linear> linear(const std::string& name, size_t outputs, size_t inputs) const {
    Linear linear;
    linear.weight = TRY(weights_.read(name + ".weight", {outputs, inputs}));
    linear.bias = TRY(weights_.read(name + ".bias", {outputs}));
    return linear;
  }
  Read<Norm> norm(const std::string& name, size_t size) const {
    Norm norm;
    norm.weight = TRY(weights_.read(name + ".weight", {size}));
    norm.bias = TRY(weights_.read(name + ".bias", {size}));
    return norm;
  }

  Read<Layer> layer(const std::string& name, const EncoderConfig& config) const {
    const size_t width = config.width;
    Layer layer;
    Linear& all = layer.query_key_value;
    all = TRY(linear(name + "attention.self.query", width, width));
    for (const char* const part : {"key", "value"}) {
      const Linear next = TRY(linear(name + "attention.self." + part, width, width));
      all.weight.insert(all.weight.end(), next.weight.begin(), next.weight.end());
      all.bias.insert(all.bias.end(), next.bias.begin(), next.bias.end());
    }
    layer.attention_output = TRY(linear(name + "attention.output.dense", width, width));
    layer.attention_norm = TRY(norm(name + "attention.output.LayerNorm", width));
    layer.inner = TRY(linear(name + "intermediate.dense", config.inner_width, width));
    layer.output = TRY(linear(name + "output.dense", width, config.inner_width));
    layer.output_norm = TRY(norm(name + "output.LayerNorm", width));
    return layer;
  }

  Read<std::optional<Head>> head(const EncoderConfig& config) const {
    const bool is_roberta = config.is_roberta;
    const std::string output = is_roberta ? "classifier.out_proj" : "classifier";
    if (!weights_.has(output + ".weight")) return std::nullopt;
    const std::string dense = is_roberta ? "classifier.dense" : "pooler.dense";
    Head head;
    head.dense = TRY(linear(dense, config.width, config.width));
    head.output = TRY(linear(output, 1, config.width));
    return head;
  }

 private:
  const TensorFile& weights_;
};

Read<Encoder> Encoder::load(const EncoderConfig& config, const TensorFile& weights) {
  const Loader loader(weights);
  const size_t width = config.width;
  Encoder encoder;
  encoder.config_ = config;
  encoder.words_ = TRY(weights.read("embeddings.word_embeddings.weight", {config.words, width}));
  encoder.positions_ = TRY(weights.read("embeddings.position_embeddings.weight",
                                        {config.first_position + config.positions, width}));
  encoder.types_ =
      TRY(weights.read("embeddings.token_type_embeddings.weight", {config.types, width}));
  encoder.input_norm_ = TRY(loader.norm("embeddings.LayerNorm", width));
  for (size_t i = 0; i < config.layers; ++i) {
    encoder.layers_.push_back(TRY(loader.layer(fmt::format("encoder.layer.{}.", i), config)));
  }
  encoder.head_ = TRY(loader.head(config));
  return encoder;
}

void Encoder::norm(float* values, const float* residual, const Norm& norm) const {
  add_and_norm(values, residual, config_.width,
               {norm.weight.data(), norm.bias.data(), config_.epsilon});
}

// The tokens of all texts are the rows of one matrix, without padding. Only attention goes text by
// text.
class Encoder::Pass {
 public:
  Pass(const Encoder& encoder, std::span<const Tokens> texts, Workspace& workspace,
       const Processor::Turn& turn)
      : encoder_(encoder), config_(encoder.config_), turn_(turn), space_(workspace) {
    begins_.push_back(0);
    for (const Tokens& text : texts) begins_.push_back(begins_.back() + text.ids.size());
    const size_t width = config_.width;
    const auto grow = [this](std::vector<float>& values, size_t columns) {
      if (values.size() < rows() * columns) values.resize(rows() * columns);
    };
    grow(space_.states, width);
    grow(space_.attended, width);
    grow(space_.added, width);
    // For queries, keys and values, and for the inner layer, which are never needed together.
    grow(space_.wide, std::max(3 * width, config_.inner_width));
    turn_.run(texts.size(), [&](size_t text) { look_up(texts[text], begins_[text]); });
    for (const Layer& layer : encoder_.layers_) apply(layer);
  }

  size_t rows() const { return begins_.back(); }
  size_t texts() const { return begins_.size() - 1; }
  size_t begin_of(size_t text) const { return begins_[text]; }

  const float* state(size_t row) const { return space_.states.data() + row * config_.width; }

 private:
  void look_up(const Tokens& text, size_t begin) {
    const size_t width = config_.width;
    std::vector<float> place(width);
    for (size_t i = 0; i < text.ids.size(); ++i) {
      const float* const word = encoder_.words_.data() + text.ids[i] * width;
      const float* const position =
          encoder_.positions_.data() + (config_.first_position + i) * width;
      const float* const type =
          encoder_.types_.data() + (config_.is_roberta ? 0 : text.types[i]) * width;
      for (size_t at = 0; at < width; ++at) place[at] = position[at] + type[at];
      float* const state = space_.states.data() + (begin + i) * width;
      std::copy_n(word, width, state);
      encoder_.norm(state, place.data(), encoder_.input_norm_);
    }
  }

  void apply(const Layer& layer) {
    const size_t width = config_.width;
    const size_t inner = config_.inner_width;
    connect(space_.states.data(), width, layer.query_key_value, 3 * width, space_.wide.data(),
            false);
    attend();
    connect(space_.attended.data(), width, layer.attention_output, width, space_.added.data(),
            false);
    add(layer.attention_norm);
    connect(space_.states.data(), width, layer.inner, inner, space_.wide.data(), true);
    connect(space_.wide.data(), inner, layer.output, width, space_.added.data(), false);
    add(layer.output_norm);
  }

  // Each thread makes a block of the result.
  void connect(const float* from, size_t inputs, const Linear& linear, size_t outputs, float* to,
               bool activates) const {
    constexpr size_t kRows = 256;
    constexpr size_t kFewestColumns = 64;
    const size_t row_blocks = parts_of(rows(), kRows);
    const size_t wanted = parts_of(2 * turn_.threads(), row_blocks);
    const size_t columns = std::max(kFewestColumns, parts_of(parts_of(outputs, wanted), 16) * 16);
    const size_t column_blocks = parts_of(outputs, columns);
    turn_.run(row_blocks * column_blocks, [&](size_t block) {
      const size_t row = block / column_blocks * kRows;
      const size_t column = block % column_blocks * columns;
      const size_t height = std::min(kRows, rows() - row);
      const size_t breadth = std::min(columns, outputs - column);
      float* const corner = to + row * outputs + column;
      for (size_t i = 0; i < height; ++i) {
        std::copy_n(linear.bias.data() + column, breadth, corner + i * outputs);
      }
      multiply(height, breadth, inputs, 1, {from + row * inputs, inputs},
               {linear.weight.data() + column * inputs, inputs}, true, corner, outputs, true);
      if (!activates) return;
      for (size_t i = 0; i < height; ++i) gelu(corner + i * outputs, breadth);
    });
  }

  void attend() {
    constexpr size_t kRows = 128;
    struct Block {
      size_t text, begin;
    };
    std::vector<Block> blocks;
    for (size_t text = 0; text < texts(); ++text) {
      for (size_t row = begins_[text]; row < begins_[text + 1]; row += kRows) {
        blocks.push_back({text, row});
      }
    }
    const size_t width = config_.width;
    const size_t head_width = width / config_.heads;
    const float scale = 1 / std::sqrt(static_cast<float>(head_width));
    turn_.run(blocks.size() * config_.heads, [&](size_t task) {
      const auto [text, begin] = blocks[task / config_.heads];
      const size_t column = task % config_.heads * head_width;
      const size_t height = std::min(kRows, begins_[text + 1] - begin);
      const size_t length = begins_[text + 1] - begins_[text];
      const float* const query = space_.wide.data() + begin * 3 * width + column;
      const float* const key = space_.wide.data() + begins_[text] * 3 * width + width + column;
      thread_local std::vector<float> shares;
      shares.resize(height * length);
      multiply(height, length, head_width, 1, {query, 3 * width}, {key, 3 * width}, true,
               shares.data(), length, false);
      for (size_t i = 0; i < height; ++i) softmax(shares.data() + i * length, length, scale);
      multiply(height, head_width, length, 1, {shares.data(), length}, {key + width, 3 * width},
               false, space_.attended.data() + begin * width + column, width, false);
    });
  }

  void add(const Norm& norm) {
    constexpr size_t kRows = 32;
    turn_.run(parts_of(rows(), kRows), [&](size_t block) {
      const size_t end = std::min(rows(), (block + 1) * kRows);
      for (size_t row = block * kRows; row < end; ++row) {
        encoder_.norm(space_.states.data() + row * config_.width,
                      space_.added.data() + row * config_.width, norm);
      }
    });
  }

  const Encoder& encoder_;
  const EncoderConfig& config_;
  const Processor::Turn& turn_;
  Workspace& space_;
  std::vector<size_t> begins_;  // the first row of each text, and the end
};

std::vector<std::vector<float>> Encoder::embed(std::span<const Tokens> texts, Workspace& workspace,
                                               const Processor::Turn& turn) const {
  const Pass pass(*this, texts, workspace, turn);
  std::vector<std::vector<float>> vectors(texts.size());
  turn.run(texts.size(), [&](size_t text) {
    std::vector<double> sum(config_.width);
    for (size_t row = pass.begin_of(text); row < pass.begin_of(text + 1); ++row) {
      for (size_t i = 0; i < sum.size(); ++i) sum[i] += pass.state(row)[i];
    }
    double squares = 0;
    for (const double value : sum) squares += value * value;
    const double factor = squares > 0 ? 1 / std::sqrt(squares) : 0;
    for (const double value : sum) vectors[text].push_back(static_cast<float>(value * factor));
  });
  return vectors;
}

std::vector<float> Encoder::score(std::span<const Tokens> pairs, Workspace& workspace,
                                  const Processor::Turn& turn) const {
  const Pass pass(*this, pairs, workspace, turn);
  std::vector<float> scores(pairs.size());
  turn.run(pairs.size(), [&](size_t pair) {
    const size_t width = config_.width;
    std::vector<float> inner = head_->dense.bias;
    multiply(1, width, width, 1, {pass.state(pass.begin_of(pair)), width},
             {head_->dense.weight.data(), width}, true, inner.data(), width, true);
    double sum = head_->output.bias[0];
    for (size_t i = 0; i < width; ++i) sum += std::tanh(double{inner[i]}) * head_->output.weight[i];
    scores[pair] = static_cast<float>(1 / (1 + std::exp(-sum)));
  });
  return scores;
}

}  // namespace kelbrant::inference
