#include "inference/local/local_model.h"

#include <cmath>
#include <random>
#include <thread>

#include "base/testing/child_process.h"
#include "base/testing/scoped_env.h"
#include "inference/local/backend.h"
#include "inference/local/testing/test_models.h"
#include "inference/model/usage.h"

namespace kelbrant::inference {
namespace {

using testing::FloatNear;
using testing::HasSubstr;
using testing::Pointwise;

std::shared_ptr<const LocalModel> load(const std::string& folder) {
  auto model = LocalModel::load(folder);
  INVARIANT(model.has_value(), "a test model loads");
  return std::move(*model);
}

std::string error_of(const std::string& folder) {
  const auto model = LocalModel::load(folder);
  return model ? "" : model.error();
}

Embedding embed(const LocalModel& model, const std::string& text) {
  uint64_t tokens = 0;
  return must(model.embed({text}, {}, tokens))[0];
}

void expect_reference_results() {
  for (const std::string_view name : {"bert", "xlm-roberta"}) {
    for (const std::string_view type : {"model", "half", "brain"}) {
      const ModelCopy copy(name);
      const std::string weights = test_model_folder(name).append("/").append(type);
      copy.write("model.safetensors",
                 must(FileSystem::real().read_file(weights + ".safetensors", 1 << 20)));
      const auto model = load(copy.folder());
      for (const ExpectedTokens& expected : expected_tokens(name)) {
        uint64_t tokens = 0;
        if (!expected.embedding.empty()) {
          EXPECT_THAT(must(model->embed(expected.texts, {}, tokens))[0],
                      Pointwise(FloatNear(1e-4), expected.embedding))
              << name << type << expected.texts[0];
        } else if (expected.score) {
          EXPECT_NEAR(must(model->rerank(expected.texts[0], {expected.texts[1]}, {}, tokens))[0],
                      *expected.score, 1e-4)
              << name << type << expected.texts[0];
        } else {
          continue;
        }
        EXPECT_EQ(tokens, expected.ids.size());
      }
    }
  }
}

CHILD_MAIN(compare_with_reference) { expect_reference_results(); }

TEST(LocalModel, AgreesWithTheReference) { expect_reference_results(); }

TEST(LocalModel, AgreesWithTheReferenceOnOldProcessors) {
  const ScopedEnv processor("DNNL_MAX_CPU_ISA", "SSE41");
  EXPECT_EQ(ChildProcess::call("compare_with_reference").wait(), 0);
}

TEST(LocalModel, GivesATextOneVectorInAnyCompany) {
  const auto model = load(test_model_folder("bert"));
  std::vector<std::string> texts;
  for (int i = 0; i < 64; ++i) {
    texts.push_back("the cat sat ");
    for (int word = 0; word < i % 12; ++word) texts.back() += "on leaves " + std::to_string(i);
  }
  std::vector<Embedding> alone;
  for (const std::string& text : texts) alone.push_back(embed(*model, text));
  std::vector<std::jthread> threads;
  for (int i = 0; i < 16; ++i) {
    threads.emplace_back([&, is_urgent = i % 2 == 0] {
      uint64_t tokens = 0;
      const auto together = must(model->embed(texts, {.urgent = is_urgent}, tokens));
      ASSERT_EQ(together.size(), texts.size());
      for (size_t text = 0; text < texts.size(); ++text) {
        EXPECT_THAT(together[text], Pointwise(FloatNear(1e-5), alone[text]));
      }
    });
  }
}

TEST(LocalModel, NamesWhatIsWrongWithItsFiles) {
  struct Case {
    std::string_view file, old, text, error;
  };
  const std::string_view weights = "model.safetensors";
  for (const Case& test : std::initializer_list<Case>{
           {"config.json", R"("bert")", R"("t5"  )", R"(the model_type "t5")"},
           {"config.json", R"("gelu")", R"("relu")", R"(the hidden_act "relu")"},
           {"config.json", R"(heads":4)", R"(heads":5)", "num_attention_heads"},
           {weights, "classifier.bias", "classifier.gone", "classifier.bias is missing"},
           {weights, "layer.1.output.dense.bias", "layer.1.output.dense.gone",
            "the tensor encoder.layer.1.output.dense.bias is missing"},
           {weights, R"("shape":[64,32])", R"("shape":[32,64])", "has the shape [32, 64] and not"},
           {weights, R"("dtype":"F32")", R"("dtype":"F64")", "of the type F64"}}) {
    const ModelCopy copy("bert");
    copy.replace(test.file, test.old, test.text);
    EXPECT_THAT(error_of(copy.folder()), HasSubstr(test.error));
  }

  const ModelCopy copy("bert");
  const Bytes whole = copy.read(weights);
  copy.write(weights, whole.substr(0, whole.size() - 1));
  EXPECT_THAT(error_of(copy.folder()), HasSubstr("bytes of data"));
  copy.write(weights, whole.substr(0, 5));
  EXPECT_THAT(error_of(copy.folder()), HasSubstr("cut off"));
  Bytes endless = whole;
  store_le(endless.data(), uint64_t{1} << 63);
  copy.write(weights, endless);
  EXPECT_THAT(error_of(copy.folder()), HasSubstr("a header of 9223372036854775808 bytes"));
  copy.write(weights, whole);

  Json tokenizer = read_json_file(copy.folder() + "/tokenizer.json");
  tokenizer["model"]["vocab"]["new"] = 5000;
  copy.write("tokenizer.json", tokenizer.dump());
  EXPECT_THAT(error_of(copy.folder()), HasSubstr("the token id 5000 is beyond"));
}

TEST(LocalModel, SurvivesDamagedFiles) {
  std::mt19937_64 random(test_seed());
  const auto below = [&](size_t end) { return random() % end; };
  for (const std::string_view name : {"bert", "xlm-roberta"}) {
    const ModelCopy copy(name);
    for (int round = 0; round < 100; ++round) {
      const std::string_view file =
          std::array{"config.json", "tokenizer.json", "model.safetensors"}[below(3)];
      const Bytes whole = copy.read(file);
      Bytes damaged = whole;
      // Most of what can be wrong is at the beginning.
      const size_t range = below(2) == 0 ? whole.size() : std::min<size_t>(whole.size(), 4000);
      for (size_t i = below(4); i < 4; ++i) damaged[below(range)] = static_cast<char>(random());
      if (below(8) == 0) damaged.resize(below(whole.size()));
      copy.write(file, damaged);
      if (const auto model = LocalModel::load(copy.folder())) {
        uint64_t tokens = 0;
        must((*model)->embed({"Where does Ada live?", "e\u0301 ﬁ Ｆ "}, {}, tokens));
      }
      copy.write(file, whole);
    }
  }
}

TEST(LocalModel, IsSharedByAllWhoLoadItsFolder) {
  const ModelCopy copy("bert");
  std::weak_ptr<const LocalModel> kept;
  {
    const auto model = load(copy.folder());
    EXPECT_EQ(load(copy.folder()), model);
    kept = model;
  }
  EXPECT_TRUE(kept.expired());
}

TEST(LocalBackend, RanksByVectorsWithoutAHead) {
  const ModelCopy copy("bert");
  const auto build = [&] {
    return must(build_local_backend({.id = "local:test",
                                     .kind = BackendKind::kTensorLocal,
                                     .model = "a-model-of-this-test",
                                     .base_url = copy.folder()},
                                    PipelineRole::kReranker));
  };
  EXPECT_TRUE(build()->native_rerank());

  copy.replace("model.safetensors", "\"classifier.weight", "\"classified.weight");
  const auto backend = build();
  EXPECT_FALSE(backend->native_rerank());
  const std::vector<std::string> documents{"the dog", "the cat sat"};
  const auto vectors = must(backend->embed({"the cat", documents[0], documents[1]}, {}));
  const auto scores = must(backend->rerank("the cat", documents, {}));
  for (size_t i = 0; i < documents.size(); ++i) {
    double cosine = 0;
    for (size_t at = 0; at < vectors[0].size(); ++at) {
      cosine += double{vectors[0][at]} * vectors[i + 1][at];
    }
    EXPECT_NEAR(scores[i], cosine, 1e-5);
  }
  EXPECT_EQ(error_text(backend->chat({}, {})),
            InferError::unsupported("a local model cannot chat").message());

  const auto usage = LlmUsageRegistry::global().snapshot();
  const auto row = usage.find({.provider = "local",
                               .model = "a-model-of-this-test",
                               .role = "reranker",
                               .kind = LlmCallKind::kEmbed});
  ASSERT_NE(row, usage.end());
  EXPECT_EQ(row->second.input_tokens, 13);
  EXPECT_EQ(row->second.cost_micro_usd, 0);
  EXPECT_EQ(row->second.cost_source, pb::LlmCostSource::kIncluded);
}

}  // namespace
}  // namespace kelbrant::inference
