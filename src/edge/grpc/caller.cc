#include "edge/grpc/caller.h"

#include <algorithm>

namespace kelbrant::edge {

Tab& Caller::open_tab(Traffic traffic, const std::string& payer) {
  auto tab = std::ranges::find_if(
      tabs, [&](const Tab& tab) { return tab.traffic == traffic && tab.payer == payer; });
  if (tab == tabs.end()) {
    tabs.remove_if([](const Tab& tab) { return tab.calls == 0; });
    tab = tabs.emplace(tabs.end(), traffic, payer, dispatcher.ledger(traffic)->account(payer));
  }
  ++tab->calls;
  return *tab;
}

}  // namespace kelbrant::edge
