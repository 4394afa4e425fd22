#include "edge/grpc/caller.h"

#include <algorithm>

namespace kelbrant::edge {

bool Tab::recount(size_t& counted, size_t bytes, uint64_t weight) {
  if (bytes > counted && !buffers.take(bytes - counted, weight)) return false;
  if (bytes < counted) buffers.give_back(counted - bytes);
  counted = bytes;
  return true;
}

Tab& Caller::open_tab(Traffic traffic, const std::string& payer) {
  auto tab = std::ranges::find_if(
      tabs, [&](const Tab& tab) { return tab.traffic == traffic && tab.payer == payer; });
  if (tab == tabs.end()) {
    tabs.remove_if([](const Tab& tab) { return tab.calls == 0; });
    tab = tabs.emplace(tabs.end(), traffic, payer, dispatcher);
  }
  ++tab->calls;
  return *tab;
}

Tab& Caller::own_tab() {
  if (!own_tab_) own_tab_ = &open_tab(Traffic::kNewcomers, "");
  return *own_tab_;
}

void Caller::set_own_tab(Tab& tab) {
  if (&own_tab() == &tab) return;
  size_t moved = 0;
  if (!tab.recount(moved, buffered_, Tab::kWeightOfConnection)) return;
  own_tab_->recount(buffered_, 0);
  buffered_ = moved;
  --own_tab_->calls;
  ++tab.calls;
  own_tab_ = &tab;
}

bool Caller::buffer(size_t bytes) {
  return own_tab().recount(buffered_, bytes, Tab::kWeightOfConnection);
}

}  // namespace kelbrant::edge
