#include "dream/operations/operations.h"

namespace kelbrant::dream {

DreamStages all_stages() {
  using enum pb::DreamOp;
  return {{kReplay, replay},        {kConsolidation, consolidate},
          {kAbstraction, abstract}, {kDecay, decay},
          {kSimulation, simulate},  {kReindexing, reindex},
          {kDedup, dedup},          {kContradiction, find_contradictions}};
}

}  // namespace kelbrant::dream
