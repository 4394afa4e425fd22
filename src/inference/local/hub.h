// Files of models on the Hugging Face hub.

#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"

namespace kelbrant::inference {

struct HubRequest {
  std::string_view model_id;
  std::string_view revision;
  std::string_view file;
  std::chrono::seconds patience;  // for the next byte
  std::stop_token stop;
};

// Writes the file to `path`, durably, and returns the commit that the hub names for it, unchecked.
// Where the hub names a size and a hash, they are checked.
kelbrant::Result<std::string, std::string> fetch_from_hub(const HubRequest& request,
                                                          const std::string& path);

}  // namespace kelbrant::inference
