// What a dream can do to the memory of a group. docs/dreams.md says what each of them changes, and
// what starts it. None deletes anything, and none changes what an installed pack or a shared
// document has brought along.

#pragma once

#include "dream/stage.h"

namespace kelbrant::dream {

Result<DreamPlan> replay(const DreamStep& step);
Result<DreamPlan> consolidate(const DreamStep& step);
Result<DreamPlan> abstract(const DreamStep& step);
Result<DreamPlan> decay(const DreamStep& step);
Result<DreamPlan> simulate(const DreamStep& step);
Result<DreamPlan> reindex(const DreamStep& step);
Result<DreamPlan> dedup(const DreamStep& step);
Result<DreamPlan> find_contradictions(const DreamStep& step);

DreamStages all_stages();

}  // namespace kelbrant::dream
