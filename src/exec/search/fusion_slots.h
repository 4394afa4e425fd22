// Which leg counts towards which of the eight components that a group's learned weights fuse.

#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <string_view>

#include "exec/search/candidate.h"

namespace kelbrant::exec::search {

inline constexpr std::array<std::string_view, 8> kFusionSlots = {
    "bm25", "cosine", "bfs", "pas", "hebbian", "salience", "ppr", "clue"};
inline constexpr size_t kHebbianSlot = 4;  // these two come from the element itself
inline constexpr size_t kSalienceSlot = 5;

// Nothing if the leg has no slot; what it finds then counts as 0.
std::optional<size_t> leg_component_index(std::string_view label);

// Logs a warning if a leg has no slot: when it first happens, and then ever more rarely.
void warn_unfused_leg_labels(std::span<const Leg> legs);

}  // namespace kelbrant::exec::search
