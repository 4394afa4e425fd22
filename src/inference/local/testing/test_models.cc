#include "inference/local/testing/test_models.h"

#include "base/files/file.h"

namespace kelbrant::inference {
namespace {

constexpr uint64_t kMaxBytes = 16 << 20;

}  // namespace

std::string test_model_folder(std::string_view name) {
  return std::string(KELBRANT_SOURCE_DIR "/src/inference/local/testing/models/").append(name);
}

Json read_json_file(const std::string& path) {
  return parse_json(must(FileSystem::real().read_file(path, kMaxBytes))).value();
}

std::vector<ExpectedTokens> expected_tokens(std::string_view model) {
  std::vector<ExpectedTokens> all;
  for (const Json& entry : read_json_file(test_model_folder(model) + "/expected.json")) {
    all.push_back({.variant = entry["variant"],
                   .texts = entry["texts"],
                   .ids = entry["ids"],
                   .types = entry["types"],
                   .embedding = entry.value("embedding", std::vector<float>())});
    if (entry.contains("score")) all.back().score = entry["score"].get<float>();
  }
  return all;
}

ModelCopy::ModelCopy(std::string_view name) {
  for (const std::string_view file : {"config.json", "tokenizer.json", "model.safetensors"}) {
    const std::string path = test_model_folder(name).append("/").append(file);
    write(file, must(FileSystem::real().read_file(path, kMaxBytes)));
  }
}

Bytes ModelCopy::read(std::string_view file) const {
  return must(FileSystem::real().read_file(dir_ / file, kMaxBytes));
}

void ModelCopy::write(std::string_view file, ByteView content) const {
  const std::string path = dir_ / file;
  must(FileSystem::real().replace_file(path, path + ".new", content));
}

void ModelCopy::replace(std::string_view file, std::string_view old, std::string_view text) const {
  Bytes content = read(file);
  const size_t at = content.find(old);
  INVARIANT(at != Bytes::npos && old.size() == text.size(), "a test finds what it replaces");
  write(file, content.replace(at, old.size(), text));
}

}  // namespace kelbrant::inference
