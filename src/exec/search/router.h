// Guesses from its words what kind of question a query is. Questions that join several things get
// more of the graph.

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
