// What the operations share: reading the records of a group, and marking those that they write.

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
using graph::is_true;
using graph::text_at;
using graph::Uuid16;

// The group's own nodes and edges, in the order of their uuids. `operation` is named in errors.
Result<> each_node(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::NodeRecord& node)> visit);
Result<> each_edge(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::EdgeRecord& edge)> visit);

// The name and the summary of a node.
std::string text_of(const pb::NodeRecord& node);

pb::PValue text_list(const std::set<std::string>& texts);

// For "decay", sets "decay_origin_actor_id" to "dream:decay".
void set_actor(Attributes& attributes, std::string_view operation);
void set_synthetic(Attributes& attributes, std::string_view name = graph::kOriginClass);

// The uuid of a record that follows from others. The same parts give the same uuid.
Uuid16 derived_uuid(std::initializer_list<ByteView> parts);

// Separates the texts that are hashed, so that different ones never look the same.
inline constexpr std::string_view kZero("\0", 1);

// Adds the edge that says that `source` supersedes `target`, unless the graph has it already.
Result<> put_supersedes(exec::GraphChanges& graph, std::string_view operation, const Uuid16& uuid,
                        const Uuid16& source, const Uuid16& target);

}  // namespace kelbrant::dream
