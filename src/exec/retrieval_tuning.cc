#include "exec/retrieval_tuning.h"

#include <algorithm>

#include "base/text/text.h"

namespace kelbrant::exec {

RetrievalTuning::Intents RetrievalTuning::Intents::from_setting(std::string_view text) {
  if (trim_white_space(text) == "all") return {true, true, true, true};
  Intents intents{false, false, false, false};
  for (std::string_view rest = text; !rest.empty();) {
    const size_t end = std::min(rest.find(','), rest.size());
    const std::string_view name = trim_white_space(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
    intents.fact_lookup |= name == "fact_lookup";
    intents.multi_hop |= name == "multi_hop";
    intents.community |= name == "community";
    intents.generation |= name == "generation";
  }
  return intents == Intents{false, false, false, false} ? Intents() : intents;
}

}  // namespace kelbrant::exec
