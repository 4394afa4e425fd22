// The vectors of a list of texts, for callers that match them by position.

#pragma once

#include <string>
#include <vector>

#include "inference/model/backend.h"

namespace kelbrant::inference {

// Exactly one vector a text, whatever the backend returns; a missing one is empty. No texts, no
// call.
inline Result<std::vector<Embedding>> embed_texts(InferenceBackend& backend,
                                                  const std::vector<std::string>& texts,
                                                  const CallOptions& options = {}) {
  if (texts.empty()) return {};
  std::vector<Embedding> vectors = TRY(backend.embed(texts, options));
  vectors.resize(texts.size());
  return vectors;
}

}  // namespace kelbrant::inference
