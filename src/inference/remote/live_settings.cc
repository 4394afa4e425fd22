#include "inference/remote/live_settings.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <utility>

#include "base/text/text.h"
#include "base/threads/mutex.h"
#include "inference/remote/http.h"
#include "settings/startup.h"

namespace kelbrant::inference {
namespace {

constexpr uint64_t kMinTimeoutSecs = 5;
constexpr uint64_t kMaxTimeoutSecs = 24 * 60 * 60;

std::atomic<uint64_t> timeout_secs{0};
std::atomic<uint8_t> structured_mode{2};

using Key = std::pair<std::string, std::string>;

struct Overrides {
  SharedMutex mutex;
  std::map<Key, StructuredMode> modes GUARDED_BY(mutex);

  static Overrides& global() {
    static Overrides* const overrides = new Overrides();  // outlives every thread
    return *overrides;
  }
};

Key key_of(std::string_view base_url, std::string_view model) {
  return {std::string(http::trim_base_url(base_url)), std::string(trim_white_space(model))};
}

}  // namespace

void set_live_timeout_secs(uint64_t seconds) { timeout_secs = seconds; }

std::chrono::seconds live_timeout() {
  uint64_t seconds = timeout_secs;
  if (seconds == 0) seconds = settings::startup_number("llm.timeout_secs");
  return std::chrono::seconds(std::clamp(seconds, kMinTimeoutSecs, kMaxTimeoutSecs));
}

void set_live_structured_mode(uint8_t mode) { structured_mode = mode; }

void set_model_structured_override(std::string_view base_url, std::string_view model,
                                   StructuredMode mode) {
  Overrides& overrides = Overrides::global();
  const WriteLock lock(overrides.mutex);
  if (mode == StructuredMode::kUnspecified) {
    overrides.modes.erase(key_of(base_url, model));
  } else {
    overrides.modes[key_of(base_url, model)] = mode;
  }
}

void replace_model_structured_overrides(const std::vector<StructuredOverride>& overrides) {
  std::map<Key, StructuredMode> modes;
  for (const auto& [base_url, model, mode] : overrides) {
    if (mode != StructuredMode::kUnspecified) modes[key_of(base_url, model)] = mode;
  }
  Overrides& global = Overrides::global();
  const WriteLock lock(global.mutex);
  global.modes = std::move(modes);
}

StructuredMode structured_mode_for(std::string_view base_url, std::string_view model) {
  Overrides& overrides = Overrides::global();
  {
    const ReadLock lock(overrides.mutex);
    const auto found = overrides.modes.find(key_of(base_url, model));
    if (found != overrides.modes.end()) return found->second;
  }
  const uint8_t live = structured_mode;
  const bool object =
      live == 1 || (live != 0 && settings::startup_text("llm.structured_mode") == "json_object");
  return object ? StructuredMode::kJsonObject : StructuredMode::kJsonSchema;
}

}  // namespace kelbrant::inference
