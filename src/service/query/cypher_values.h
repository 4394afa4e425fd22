// How a script's parameters and rows travel: parameters as JSON-like values, results as property
// values, and parameters once more as short text for the debug log.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "exec/context.h"
#include "exec/outcome.h"
#include "exec/value.h"
#include "wire/pb/query.h"
#include "wire/pb/records.h"
#include "wire/pb/struct.h"

namespace kelbrant::service {

// All numbers arrive as doubles; a whole one that fits becomes an integer.
exec::Params struct_to_params(pb::google::Struct params);

// A node or edge becomes a map of its fields and properties, where a property wins over a field of
// the same name; a path becomes the list of both in turn.
pb::PValue runtime_value_to_pvalue(const exec::RuntimeValue& value);

// Sums up the statements.
pb::QuerySummary summary_to_proto(const exec::WriteSummaryInfo& summary);

// Lists each node and edge inside the value.
void add_elements(const exec::RuntimeValue& value, std::vector<storage::Uuid16>& elements);

// Longest string shown, most list items, longest text; strings are measured in characters.
struct RenderLimits {
  size_t string;
  size_t items;
  size_t text;
};
inline constexpr RenderLimits kSummaryLimits{48, 6, 400};
inline constexpr RenderLimits kPayloadLimits{256, 24, 4000};

// "{limit=3, name="Ada"}"
std::string render_params(const pb::google::Struct& params, const RenderLimits& limits);

}  // namespace kelbrant::service
