// What operators change while the node runs, read anew at every model call.

#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

#include "inference/model/backend.h"

namespace kelbrant::inference {

// The timeout of model calls: 0 for the one at startup. Never less than 5 s.
void set_live_timeout_secs(uint64_t seconds);
std::chrono::seconds live_timeout();

// How structured answers are asked for: 0 with a schema, 1 as any JSON object with the schema in
// the prompt, 2 as at startup.
void set_live_structured_mode(uint8_t mode);

struct StructuredOverride {
  std::string base_url;
  std::string model;
  StructuredMode mode = StructuredMode::kUnspecified;
};

// Some models answer a schema with the shortest document that fits it, so each has a mode of its
// own at each endpoint. Unspecified removes it.
void set_model_structured_override(std::string_view base_url, std::string_view model,
                                   StructuredMode mode);
void replace_model_structured_overrides(const std::vector<StructuredOverride>& overrides);

// Never unspecified: the override of the model, else the live mode.
StructuredMode structured_mode_for(std::string_view base_url, std::string_view model);

}  // namespace kelbrant::inference
