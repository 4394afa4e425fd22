// The methods that clients call. A group of related ones has a file NAME_methods.cc with a function
// of that name, which adds them to the port's routes. No list names these files, so a new group
// is one new file:
//
//   void goal_methods(const Collaborators& node, edge::Routes& routes) {
//     const auto goals = std::make_shared<Goals>(node.require<cluster::Coordinator>());
//     routes.add(pb::MemoryService::kListGoals, [goals](edge::Call& call, auto request) { ... });
//   }

#pragma once

#include <any>
#include <memory>
#include <utility>
#include <vector>

#include "base/result.h"
#include "edge/routes.h"

namespace kelbrant::service {

// What a node has that methods may work with: at most one of each type. A group takes what it
// knows; what is missing switches off the feature that needs it.
class Collaborators {
 public:
  template <typename T>
  Collaborators& add(std::shared_ptr<T> collaborator) {
    INVARIANT(find<T>() == nullptr, "a node has one collaborator of each type");
    held_.emplace_back(std::move(collaborator));
    return *this;
  }

  // Null if the node has none.
  template <typename T>
  std::shared_ptr<T> find() const {
    for (const std::any& held : held_) {
      if (const auto* found = std::any_cast<std::shared_ptr<T>>(&held)) return *found;
    }
    return nullptr;
  }

  template <typename T>
  std::shared_ptr<T> find_or(std::shared_ptr<T> fallback) const {
    std::shared_ptr<T> found = find<T>();
    return found ? found : fallback;
  }

  template <typename T>
  std::shared_ptr<T> require() const {
    std::shared_ptr<T> found = find<T>();
    INVARIANT(found != nullptr, "the node has every collaborator that its methods require");
    return found;
  }

 private:
  std::vector<std::any> held_;
};

// All groups. The collaborators live as long as the routes:
//
//   service::Collaborators node;
//   node.add(std::make_shared<cluster::Coordinator>(engine)).add(resolver);
//   edge::Routes routes;
//   service::add_methods(node, routes);
void add_methods(const Collaborators& node, edge::Routes& routes);

}  // namespace kelbrant::service
