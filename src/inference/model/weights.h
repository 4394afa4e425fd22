// The weights of models that run on this machine, as folders on its disk.

#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"

namespace kelbrant::inference {

// A model in memory, which stays there as long as somebody keeps this.
class LoadedModel {
 public:
  virtual ~LoadedModel() = default;
};

// Any thread may use it. An empty revision means "main".
class ModelWeights {
 public:
  virtual ~ModelWeights() = default;

  // The directory that holds all the folders.
  virtual const std::string& directory() const = 0;

  // The folder with these weights, if the disk has them whole.
  virtual std::optional<std::string> cached_snapshot(std::string_view model_id,
                                                     std::string_view revision) const = 0;

  // Fetches what is missing, which may take hours. The error is a text for the operator.
  virtual kelbrant::Result<std::string, std::string> download_model(std::string_view model_id,
                                                                    std::string_view revision,
                                                                    std::stop_token stop) = 0;

  // Takes seconds, unless the folder is loaded already. The error is a text for the operator.
  virtual kelbrant::Result<std::shared_ptr<const LoadedModel>, std::string> load(
      const std::string& folder) = 0;
};

}  // namespace kelbrant::inference
