// The options of `kelbrant delegate`: each takes the next word as its value.

#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>

#include "cli/delegate/document.h"
#include "cli/help.h"

namespace kelbrant::cli {

class Options {
 public:
  // `refuse` may explain why an option that is not among `known` is wrong here.
  static DelegateResult<Options> parse(
      Words words, std::span<const std::string_view> known,
      const std::function<std::optional<std::string>(std::string_view)>& refuse = {}) {
    Options options;
    for (size_t i = 0; i < words.size(); i += 2) {
      const std::string_view option = words[i];
      if (std::ranges::find(known, option) == known.end()) {
        std::optional<std::string> reason = refuse ? refuse(option) : std::nullopt;
        return fail(reason ? std::move(*reason) : fmt::format("unknown argument '{}'", option));
      }
      if (i + 1 == words.size()) return fail(fmt::format("{} requires a value", option));
      options.values_[option].emplace_back(words[i + 1]);
    }
    return options;
  }

  // The last one counts.
  std::optional<std::string> get(std::string_view option) const {
    const auto found = values_.find(option);
    return found == values_.end() ? std::nullopt : std::optional(found->second.back());
  }

  std::vector<std::string> all(std::string_view option) const {
    const auto found = values_.find(option);
    return found == values_.end() ? std::vector<std::string>() : found->second;
  }

 private:
  std::map<std::string_view, std::vector<std::string>> values_;
};

}  // namespace kelbrant::cli
