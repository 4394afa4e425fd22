// Guesses the intent of a query from its words. All but look-ups of facts get the organizer.

#pragma once

#include <string_view>

#include "wire/pb/search.h"

namespace kelbrant::exec::search {

// Never unspecified.
pb::QueryIntent classify(std::string_view query);

struct RoutePlan {
  pb::QueryIntent intent{};
  bool organizer = false;  // unless the recipe says otherwise
};

// The request may name the intent itself.
RoutePlan plan_route(const pb::SearchRequest& request);

}  // namespace kelbrant::exec::search
