// The speed of local inference for a model of a common shape. The time must follow the number of
// tokens, also for a long text among short ones, a very long text, and many texts.
//
//   local_models SCRATCH_DIR THREADS

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>
#include <string>
#include <vector>

#include <fmt/core.h>

#include "base/env.h"
#include "base/files/file.h"
#include "base/random.h"
#include "inference/local/local_model.h"
#include "inference/model/json.h"
#include "workloads.h"

namespace kelbrant::inference {
namespace {

constexpr uint64_t kWidth = 384;
constexpr uint64_t kInner = 1536;
constexpr uint64_t kLayers = 6;
constexpr uint64_t kWords = 30'522;

class WeightsWriter {
 public:
  void add(const std::string& name, const std::vector<uint64_t>& shape) {
    uint64_t count = 1;
    for (const uint64_t side : shape) count *= side;
    const size_t begin = data_.size();
    for (uint64_t i = 0; i < count; ++i) {
      const auto value = static_cast<float>(random_.next() >> 40) * 0x1p-24F * 0.08F - 0.04F;
      data_.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    header_[name] = {{"dtype", "F32"}, {"shape", shape}, {"data_offsets", {begin, data_.size()}}};
  }
  void add_linear(const std::string& name, uint64_t outputs, uint64_t inputs) {
    add(name + ".weight", {outputs, inputs});
    add(name + ".bias", {outputs});
  }
  void add_norm(const std::string& name) {
    add(name + ".weight", {kWidth});
    add(name + ".bias", {kWidth});
  }
  Bytes finish() const {
    const std::string header = header_.dump();
    Bytes file;
    append_le(file, uint64_t{header.size()});
    return file + header + data_;
  }

 private:
  Random random_{1};
  Json header_;
  Bytes data_;
};

void write(const std::string& path, ByteView content) {
  INVARIANT(FileSystem::real().replace_file(path, path + ".new", content), "the disk has room");
}

void make_model(const std::string& folder) {
  WeightsWriter weights;
  weights.add("embeddings.word_embeddings.weight", {kWords, kWidth});
  weights.add("embeddings.position_embeddings.weight", {512, kWidth});
  weights.add("embeddings.token_type_embeddings.weight", {2, kWidth});
  weights.add_norm("embeddings.LayerNorm");
  for (uint64_t i = 0; i < kLayers; ++i) {
    const std::string layer = fmt::format("encoder.layer.{}.", i);
    for (const char* const part : {"self.query", "self.key", "self.value", "output.dense"}) {
      weights.add_linear(layer + "attention." + part, kWidth, kWidth);
    }
    weights.add_norm(layer + "attention.output.LayerNorm");
    weights.add_linear(layer + "intermediate.dense", kInner, kWidth);
    weights.add_linear(layer + "output.dense", kWidth, kInner);
    weights.add_norm(layer + "output.LayerNorm");
  }
  weights.add_linear("pooler.dense", kWidth, kWidth);
  weights.add_linear("classifier", 1, kWidth);
  write(folder + "/model.safetensors", weights.finish());

  write(folder + "/config.json", Json{{"model_type", "bert"},
                                      {"vocab_size", kWords},
                                      {"hidden_size", kWidth},
                                      {"num_attention_heads", 12},
                                      {"num_hidden_layers", kLayers},
                                      {"intermediate_size", kInner},
                                      {"max_position_embeddings", 512},
                                      {"type_vocab_size", 2}}
                                     .dump());
  Json vocab{{"[UNK]", 0}, {"[CLS]", 1}, {"[SEP]", 2}};
  while (vocab.size() < kWords) vocab[fmt::format("w{}", vocab.size())] = vocab.size();
  write(folder + "/tokenizer.json",
        Json{{"normalizer", {{"type", "BertNormalizer"}}},
             {"pre_tokenizer", {{"type", "BertPreTokenizer"}}},
             {"post_processor",
              {{"type", "BertProcessing"}, {"cls", {"[CLS]", 1}}, {"sep", {"[SEP]", 2}}}},
             {"model", {{"type", "WordPiece"}, {"vocab", vocab}}}}
            .dump());
}

// A text that has `tokens` tokens with the two special ones that the tokenizer adds.
std::string text_of(size_t tokens) {
  static Random random(2);
  std::string text;
  for (size_t i = 2; i < tokens; ++i) text += fmt::format("w{} ", 3 + random.below(kWords - 3));
  return text;
}

// The best of several rounds, in milliseconds.
template <typename Work>
double best_ms(Work work) {
  using std::chrono::steady_clock;
  double best = std::numeric_limits<double>::max();
  const auto end = steady_clock::now() + std::chrono::seconds(2);
  do {
    const auto start = steady_clock::now();
    work();
    best = std::min(best,
                    std::chrono::duration<double, std::milli>(steady_clock::now() - start).count());
  } while (steady_clock::now() < end);
  return best;
}

void run(const std::string& folder) {
  make_model(folder);
  const auto loaded = LocalModel::load(folder);
  INVARIANT(loaded.has_value(), "the model loads");
  const LocalModel& model = **loaded;
  const auto embed = [&](const std::vector<std::string>& texts) {
    uint64_t tokens = 0;
    return model.embed(texts, {}, tokens).value().size();
  };
  const auto time_of = [&](const std::vector<std::string>& texts) {
    return best_ms([&] { embed(texts); });
  };
  const auto report = [](const char* name, double ms) {
    fmt::print("{:<18}{:9.2f} ms\n", name, ms);
  };

  report("query", time_of({text_of(12)}));
  std::vector<std::string> batch;
  for (int i = 0; i < 64; ++i) batch.push_back(text_of(32));
  report("batch", time_of(batch));
  std::vector<std::string> documents;
  for (int i = 0; i < 50; ++i) documents.push_back(text_of(128 - 11));
  const std::string query = text_of(12);
  report("rerank", best_ms([&] {
           uint64_t tokens = 0;
           INVARIANT(model.rerank(query, documents, {}, tokens).has_value() && tokens == 50 * 128,
                     "all pairs are ranked");
         }));
  const auto tokenizer =
      Tokenizer::parse(FileSystem::real().read_file(folder + "/tokenizer.json", 16 << 20).value())
          .value();
  const std::string page = text_of(512);
  report("tokenize",
         best_ms([&] { INVARIANT(tokenizer.encode(page, 512).ids.size() == 512, ""); }));

  std::vector<std::string> mixed;
  for (int i = 0; i < 63; ++i) mixed.push_back(text_of(8));
  const double apart = time_of(mixed) + time_of({page});
  mixed.push_back(page);
  fmt::print("63 short texts and a long one together: {:.2f} times the calls apart (at most 2)\n",
             time_of(mixed) / apart);

  std::string book;
  while (book.size() < 10 << 20) book += page;
  fmt::print("a text of 10 MiB: {:.2f} times one of 512 tokens (at most 3)\n",
             time_of({book}) / time_of({page}));

  const std::vector<std::string> many(10'000, text_of(8));
  uint64_t result = 0;
  const uint64_t growth =
      bench::peak_growth([&] { result = embed(many) * kWidth * sizeof(float); });
  fmt::print("10,000 texts in one call: {} MiB beside the result (at most 256)\n",
             (growth - std::min(growth, result)) >> 20);
}

}  // namespace
}  // namespace kelbrant::inference

int main(int argc, char** argv) {
  using namespace kelbrant;
  if (argc != 3) return 2;
  std::setvbuf(stdout, nullptr, _IOLBF, 0);  // some of it takes long
  inference::Processor::set_global_threads(parse_decimal(argv[2]).value_or(1));
  inference::run(argv[1]);
}
