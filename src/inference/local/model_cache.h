// Models from the Hugging Face hub, in the layout of the hub's own cache, so that folders can be
// copied from one to the other:
//
//   DIRECTORY/models--OWNER--NAME/snapshots/COMMIT/{config.json, tokenizer.json, model.safetensors}
//                                /refs/REVISION       holds the commit
//
// A snapshot appears whole or not at all, also after a crash.

#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "inference/model/weights.h"

namespace kelbrant::inference {

class ModelCache : public ModelWeights {
 public:
  // A download fails once no byte has come for the time of `patience`.
  explicit ModelCache(std::string directory,
                      std::chrono::seconds patience = std::chrono::seconds(60));

  const std::string& directory() const override { return directory_; }
  std::optional<std::string> cached_snapshot(std::string_view model_id,
                                             std::string_view revision) const override;
  kelbrant::Result<std::string, std::string> download_model(std::string_view model_id,
                                                            std::string_view revision,
                                                            std::stop_token stop) override;
  kelbrant::Result<std::shared_ptr<const LoadedModel>, std::string> load(
      const std::string& folder) override;

 private:
  const std::string directory_;
  const std::chrono::seconds patience_;
};

}  // namespace kelbrant::inference
