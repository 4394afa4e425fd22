// What searches teach the node. Without a thread that flushes it there is nothing to record into.

#include "dream/learning/search_learning.h"
#include "dream/learning/stats_buffer.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_search_statistics(Node& node) {
  node.handles.add(std::make_shared<dream::StatsBuffer>());
  node.handles.add(std::make_shared<dream::SearchLearning>());
  return {};
}

}  // namespace

StepFile search_statistics_step() {
  return {Step::kSearchStatistics, Runs::kInClusters, offer_search_statistics};
}

}  // namespace kelbrant::node
