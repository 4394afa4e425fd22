// The vectors of a list of texts, for callers that match them by position.

#pragma once

#include <span>
#include <string>
#include <vector>

#include "inference/model/backend.h"

namespace kelbrant::inference {

// Returns exactly one outcome for each text; a missing vector is empty. If the model refuses a
// text, only that text's outcome is an error. Without texts, the backend is not called.
Result<std::vector<Result<Embedding>>> embed_texts(InferenceBackend& backend,
                                                   std::span<const std::string> texts,
                                                   const CallOptions& options = {});

}  // namespace kelbrant::inference
