// What the operations share: the records of a group, and how those look that they leave behind.

#pragma once

#include <initializer_list>
#include <set>
#include <string>
#include <string_view>

#include "base/function_ref.h"
#include "dream/stage.h"
#include "graph/attributes.h"
#include "graph/types.h"

namespace kelbrant::dream {

using graph::Attributes;
using graph::text_at;
using graph::Uuid16;

// The group's own nodes and edges, in the order of their uuids. `operation` is named in errors.
Result<> each_node(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::NodeRecord& node)> visit);
Result<> each_edge(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::EdgeRecord& edge)> visit);

bool is_true(const Attributes& attributes, std::string_view name);

// The name and the summary of a node.
std::string text_of(const pb::NodeRecord& node);

pb::PValue text_list(const std::set<std::string>& texts);

// "dream:decay" as the actor, under a name that no other operation uses.
void set_actor(Attributes& attributes, std::string_view operation);
void set_synthetic(Attributes& attributes, std::string_view name = "origin_source_class");

// Of a record that follows from others: found again, it is the same.
Uuid16 derived_uuid(std::initializer_list<ByteView> parts);

// Behind a text, it tells where the text ends.
inline constexpr std::string_view kZero("\0", 1);

// "This one takes the place of that one." Nothing if the graph has it already.
graph::Result<> put_supersedes(enrich::GraphChanges& graph, std::string_view operation,
                               const Uuid16& uuid, const Uuid16& source, const Uuid16& target);

}  // namespace kelbrant::dream
