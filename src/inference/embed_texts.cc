#include "inference/embed_texts.h"

#include <iterator>
#include <utility>

namespace kelbrant::inference {

Result<std::vector<Result<Embedding>>> embed_texts(InferenceBackend& backend,
                                                   std::span<const std::string> texts,
                                                   const CallOptions& options) {
  std::vector<Result<Embedding>> vectors;
  if (texts.empty()) return vectors;
  auto together = backend.embed({texts.begin(), texts.end()}, options);
  if (together) {
    together->resize(texts.size());
    std::ranges::move(*together, std::back_inserter(vectors));
    return vectors;
  }
  if (together.error().is_of_provider() || options.stop.stop_requested()) {
    return fail(std::move(together).error());
  }
  if (texts.size() == 1) {
    vectors.emplace_back(fail(std::move(together).error()));
    return vectors;
  }
  const size_t half = texts.size() / 2;
  for (const auto part : {texts.first(half), texts.subspan(half)}) {
    std::ranges::move(TRY(embed_texts(backend, part, options)), std::back_inserter(vectors));
  }
  return vectors;
}

}  // namespace kelbrant::inference
