#include "inference/local/tokenizer.h"

#include <map>

#include "inference/local/testing/test_models.h"

namespace kelbrant::inference {
namespace {

using testing::HasSubstr;

Json tokenizer_file(std::string_view model) {
  return read_json_file(test_model_folder(model) + "/tokenizer.json");
}

TEST(Tokenizer, GivesTheIdsOfTheReference) {
  constexpr size_t kLimit = 40;
  for (const std::string_view model : {"bert", "xlm-roberta"}) {
    const Json file = tokenizer_file(model);
    std::map<Json, Tokenizer> variants;
    for (const ExpectedTokens& expected : expected_tokens(model)) {
      auto known = variants.find(expected.variant);
      if (known == variants.end()) {
        Json changed = file;
        changed.update(expected.variant);
        auto tokenizer = Tokenizer::parse(changed.dump());
        ASSERT_TRUE(tokenizer) << tokenizer.error();
        known = variants.emplace(expected.variant, std::move(*tokenizer)).first;
      }
      const auto& texts = expected.texts;
      const Tokens tokens = texts.size() == 2
                                ? known->second.encode_pair(texts[0], texts[1], kLimit)
                                : known->second.encode(texts[0], kLimit);
      EXPECT_EQ(tokens.ids, expected.ids) << model << expected.variant << Json(texts);
      EXPECT_EQ(tokens.types, expected.types) << model << expected.variant << Json(texts);
    }
  }
}

TEST(Tokenizer, NamesWhatItCannotUse) {
  for (const auto& [part, text] : std::map<std::string, std::string>{
           {R"({"normalizer": {"type": "Prepend"}})", "the normalizer Prepend"},
           {R"({"normalizer": {"type": "Precompiled", "precompiled_charsmap": "AAA="}})",
            "damaged"},
           {R"({"normalizer": {"type": "Replace", "pattern": {"Regex": "("}}})", "pattern"},
           {R"({"pre_tokenizer": {"type": "ByteLevel"}})", "the pre-tokenizer ByteLevel"},
           {R"({"post_processor": {"type": "ByteLevel"}})", "the post-processor ByteLevel"},
           {R"({"model": {"type": "BPE"}})", "the tokenizer model BPE"},
           {R"({"model": {"type": "Unigram", "vocab": [["a", 0]], "unk_id": 7}})", "unk_id"},
           {R"({"model": {"type": "WordPiece", "vocab": {"a": -1}}})", "no id"}}) {
    Json file = tokenizer_file("bert");
    file.update(Json::parse(part));
    const auto tokenizer = Tokenizer::parse(file.dump());
    ASSERT_FALSE(tokenizer) << part;
    EXPECT_THAT(tokenizer.error(), HasSubstr(text));
  }
}

TEST(Tokenizer, ReadsALongTextOnlyAsFarAsNeeded) {
  for (const std::string_view model : {"bert", "xlm-roberta"}) {
    const Tokenizer tokenizer = Tokenizer::parse(tokenizer_file(model).dump()).value();
    std::string text;
    while (text.size() < 100'000) text += "the  unbelievable café\n";
    const std::vector<TokenId> all = tokenizer.encode(text, text.size()).ids;
    for (const size_t limit : {3, 57, 512, 5000}) {
      std::vector<TokenId> cut(all.begin(), all.begin() + static_cast<ptrdiff_t>(limit - 1));
      cut.push_back(all.back());
      EXPECT_EQ(tokenizer.encode(text, limit).ids, cut) << limit;
    }
  }
}

// If a step took quadratic time, it would be hours.
TEST(Tokenizer, TakesOneLetterForWhatItIsHoweverLong) {
  const Tokenizer tokenizer = Tokenizer::parse(tokenizer_file("bert").dump()).value();
  std::string letter = "a";
  for (int i = 0; i < 1'000'000; ++i) letter += "\u0301\u0323";
  EXPECT_EQ(tokenizer.encode(letter, 512).ids, tokenizer.encode("a", 512).ids);
}

}  // namespace
}  // namespace kelbrant::inference
