// The names of labels and edge types. Keys hold an id of 16 bits in place of a name: a fixed one
// for those that the node itself uses, and for all others a hash. So callers can make up as many as
// they like, and there is no table of names that groups would share.
//
// Two names can have the same id. Therefore a record also holds the names that are not built in,
// and a search by id has to ask `has_label` or `has_etype`. No name shares the id of a built-in
// one.

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "graph/builtins/names.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

uint16_t label_id(std::string_view name);
uint16_t etype_id(std::string_view name);

bool has_label(const pb::NodeRecord& node, std::string_view name);
bool has_label(const pb::NodeRecord& node, uint16_t builtin);
bool has_etype(const pb::EdgeRecord& edge, std::string_view name);

// Does not look whether the node has the label already.
void add_label(pb::NodeRecord& node, std::string_view name);
void set_etype(pb::EdgeRecord& edge, std::string_view name);

// In the order in which they were added.
std::vector<std::string_view> label_names(const pb::NodeRecord& node);
std::string_view etype_name(const pb::EdgeRecord& edge);

}  // namespace kelbrant::graph
