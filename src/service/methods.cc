#include "service/methods.h"

namespace kelbrant::service {

#define METHOD_GROUP(name) void name(const Collaborators& node, edge::Routes& routes);
#include "service/method_groups.inc"
#undef METHOD_GROUP

void add_methods(const Collaborators& node, edge::Routes& routes) {
#define METHOD_GROUP(name) name(node, routes);
#include "service/method_groups.inc"
#undef METHOD_GROUP
}

}  // namespace kelbrant::service
