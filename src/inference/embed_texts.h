// The vectors of a list of texts, for callers that match them by position.

#pragma once

#include <span>
#include <string>
#include <vector>

#include "inference/model/backend.h"

namespace kelbrant::inference {

// Exactly one outcome a text, whatever the backend returns; a missing vector is empty. A text that
// the model refuses costs only its own: the error says why. No texts, no call.
Result<std::vector<Result<Embedding>>> embed_texts(InferenceBackend& backend,
                                                   std::span<const std::string> texts,
                                                   const CallOptions& options = {});

}  // namespace kelbrant::inference
