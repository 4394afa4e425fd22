#include "inference/local/local_model.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <numeric>
#include <span>
#include <utility>

#include <fmt/core.h>

#include "base/files/file.h"
#include "base/threads/mutex.h"

namespace kelbrant::inference {
namespace {

using Loaded = kelbrant::Result<std::shared_ptr<const LocalModel>, std::string>;

constexpr size_t kLongestText = 512;
constexpr size_t kPassTokens = 512;
constexpr size_t kTextsAtOnce = 64;  // that are tokenized before they are needed

// The shared model of a folder. The mutex is held while it is loaded.
struct Slot {
  Mutex mutex;
  std::weak_ptr<const LocalModel> model GUARDED_BY(mutex);
};

std::shared_ptr<Slot> slot_of(const std::string& folder) {
  static Mutex mutex;
  static auto* const slots = new std::map<std::string, std::shared_ptr<Slot>>();
  const MutexLock lock(mutex);
  std::shared_ptr<Slot>& slot = (*slots)[folder];
  if (!slot) slot = std::make_shared<Slot>();
  return slot;
}

kelbrant::Result<Bytes, std::string> read_text(const std::string& path) {
  constexpr uint64_t kMaxBytes = 256 << 20;
  auto text = FileSystem::real().read_file(path, kMaxBytes);
  if (!text) return fail(fmt::format("{}: {}", path, text.error().message()));
  return std::move(*text);
}

}  // namespace

Loaded LocalModel::load(const std::string& folder) {
  const std::shared_ptr<Slot> slot = slot_of(folder);
  const MutexLock lock(slot->mutex);
  if (auto model = slot->model.lock()) return model;
  auto model = read(folder);
  if (model) slot->model = *model;
  return model;
}

Loaded LocalModel::read(const std::string& folder) {
  const auto in = [](const std::string& file) {
    return [file](const std::string& error) { return fmt::format("{}: {}", file, error); };
  };
  const std::string config_path = folder + "/config.json";
  const auto config = EncoderConfig::parse(TRY(read_text(config_path)));
  if (!config) return fail(in(config_path)(config.error()));
  const std::string tokenizer_path = folder + "/tokenizer.json";
  auto tokenizer = Tokenizer::parse(TRY(read_text(tokenizer_path)));
  if (!tokenizer) return fail(in(tokenizer_path)(tokenizer.error()));
  if (tokenizer->largest_id() >= config->words) {
    return fail(
        in(tokenizer_path)(fmt::format("the token id {} is beyond the {} that the model has",
                                       tokenizer->largest_id(), config->words)));
  }
  if (!config->is_roberta && tokenizer->largest_type() >= config->types) {
    return fail(in(tokenizer_path)(std::string("a token type is beyond those that the model has")));
  }
  if (tokenizer->frame_size(false) == 0 || tokenizer->frame_size(true) >= config->positions) {
    return fail(in(tokenizer_path)(std::string("the special tokens do not fit the model")));
  }
  const std::string weights_path = folder + "/model.safetensors";
  const TensorFile weights = TRY(TensorFile::open(weights_path));
  auto encoder = Encoder::load(*config, weights);
  if (!encoder) return fail(in(weights_path)(encoder.error()));
  return std::shared_ptr<const LocalModel>(
      new LocalModel(std::move(*tokenizer), std::move(*encoder)));
}

LocalModel::LocalModel(Tokenizer tokenizer, Encoder encoder)
    : tokenizer_(std::move(tokenizer)),
      encoder_(std::move(encoder)),
      limit_(std::min(kLongestText, encoder_.config().positions)) {}

Result<> LocalModel::in_passes(
    size_t count, const CallOptions& options, uint64_t& tokens,
    FunctionRef<Tokens(size_t index)> encode,
    FunctionRef<void(std::span<const Tokens> texts, const Processor::Turn& turn)> pass) const {
  std::vector<Tokens> texts;
  for (size_t begin = 0; begin < count; begin += texts.size()) {
    // On this thread: a long text without spaces takes a while, and others wait for the turn.
    texts.clear();
    for (size_t i = begin; i < std::min(begin + kTextsAtOnce, count); ++i) {
      texts.push_back(encode(i));
    }
    for (std::span<const Tokens> rest = texts; !rest.empty();) {
      if (options.stop.stop_requested()) return fail(InferError::backend("stopped"));
      size_t size = 0;
      size_t rows = 0;
      while (size < rest.size() && (size == 0 || rows + rest[size].ids.size() <= kPassTokens)) {
        rows += rest[size++].ids.size();
      }
      pass(rest.first(size), Processor::Turn(Processor::global(), options.urgent));
      tokens += rows;
      rest = rest.subspan(size);
    }
  }
  return {};
}

Result<std::vector<Embedding>> LocalModel::embed(const std::vector<std::string>& texts,
                                                 const CallOptions& options,
                                                 uint64_t& tokens) const {
  std::vector<Embedding> vectors;
  vectors.reserve(texts.size());
  Encoder::Workspace workspace;
  TRY(in_passes(
      texts.size(), options, tokens, [&](size_t i) { return tokenizer_.encode(texts[i], limit_); },
      [&](std::span<const Tokens> some, const Processor::Turn& turn) {
        std::ranges::move(encoder_.embed(some, workspace, turn), std::back_inserter(vectors));
      }));
  return vectors;
}

Result<std::vector<float>> LocalModel::rerank(std::string_view query,
                                              const std::vector<std::string>& documents,
                                              const CallOptions& options, uint64_t& tokens) const {
  std::vector<float> scores;
  if (!is_cross_encoder()) {
    const auto asked = TRY(embed({std::string(query)}, options, tokens));
    for (const Embedding& vector : TRY(embed(documents, options, tokens))) {
      scores.push_back(std::inner_product(vector.begin(), vector.end(), asked[0].begin(), 0.0F));
    }
    return scores;
  }
  Encoder::Workspace workspace;
  TRY(in_passes(
      documents.size(), options, tokens,
      [&](size_t i) { return tokenizer_.encode_pair(query, documents[i], limit_); },
      [&](std::span<const Tokens> some, const Processor::Turn& turn) {
        std::ranges::copy(encoder_.score(some, workspace, turn), std::back_inserter(scores));
      }));
  return scores;
}

}  // namespace kelbrant::inference
