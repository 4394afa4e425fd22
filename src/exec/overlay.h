// The staged changes of a write script. Its own loads, scans and hops see these records in place of
// the stored ones; at the end they move into the effects of one batch.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "exec/value.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

class Overlay {
 public:
  // The latest state of an element.
  template <typename Element>
  struct Staged {
    std::shared_ptr<Element> record;  // null once it is deleted
    // The script has deleted the element. If it has created it again, `record` is set, too; the
    // batch then deletes the old element first, with its edges and vectors.
    bool deleted = false;
    bool detach = false;  // a node is deleted with its edges
  };
  using StagedNode = Staged<Node>;
  using StagedEdge = Staged<Edge>;

  // Each replaces the element's staged state.
  void put_node(std::shared_ptr<Node> node);
  void put_edge(std::shared_ptr<Edge> edge);
  void delete_node(const Uuid16& node, bool detach);
  void delete_edge(const Uuid16& edge);

  // For an edge that is deleted with one of its nodes, and so needs no effect of its own.
  void drop_edge(const Uuid16& edge);

  // Each vector is an effect of its own. Deleting the element drops its vectors staged before.
  void push_vector(pb::SetVector vector);

  // Null if the script has not touched it.
  const StagedNode* node(const Uuid16& node) const { return nodes_.find(node); }
  const StagedEdge* edge(const Uuid16& edge) const { return edges_.find(edge); }

  // Gives a node or relationship its latest record. One that is deleted keeps its last, and so do
  // those inside a list or path.
  void refresh(RuntimeValue& value) const;

  // Whether the batch will change the element or its vectors.
  bool touches(const Uuid16& element) const {
    return node(element) || edge(element) || vectors_of_.contains(element);
  }

  // All that the script has touched, in the order of first staging. Vectors whose element was
  // deleted since have no uuid.
  std::span<const std::pair<Uuid16, StagedNode>> touched_nodes() const { return nodes_.order; }
  std::span<const std::pair<Uuid16, StagedEdge>> touched_edges() const { return edges_.order; }
  std::span<const pb::SetVector> vectors() const { return vectors_; }

  // --- Staged records that are not deleted, in the order of first staging ---

  std::vector<NodeRef> nodes() const;
  // These may also return nodes of which only an earlier staged record matches.
  std::vector<NodeRef> nodes_with_label(uint32_t label);
  std::vector<NodeRef> nodes_with(std::string_view property, const RuntimeValue& text_or_number);

  // The edges that leave or reach the node. Given `other`, only those that join the two.
  std::vector<EdgeRef> edges_at(const Uuid16& node, const Uuid16* other = nullptr) const;

  // By node, the edges that were ever staged with it at one end, even if deleted or moved since.
  using Incident = std::unordered_map<Uuid16, std::vector<Uuid16>>;
  const Incident& incident() const { return incident_; }

  bool empty() const { return nodes_.order.empty() && edges_.order.empty() && vectors_.empty(); }

  // First all nodes, then all edges, then the vectors; each in the order of first staging. What
  // nobody else holds is moved: from now on the records here are empty, and only say what is there.
  std::vector<pb::Effect> take_effects();

 private:
  template <typename Element>
  struct Elements {
    using Ref = std::shared_ptr<const Element>;

    const Staged<Element>* find(const Uuid16& uuid) const {
      const auto found = places.find(uuid);
      return found == places.end() ? nullptr : &order[found->second].second;
    }
    Staged<Element>& at(const Uuid16& uuid) { return order[place_of(uuid)].second; }
    size_t place_of(const Uuid16& uuid) {
      const auto [place, is_new] = places.try_emplace(uuid, order.size());
      if (is_new) order.emplace_back(uuid, Staged<Element>{});
      return place->second;
    }
    // The records in these places, each once.
    std::vector<Ref> records(std::vector<size_t> at) const;

    std::vector<std::pair<Uuid16, Staged<Element>>> order;
    std::unordered_map<Uuid16, size_t> places;
  };

  // Finds staged nodes by a value in their records. It is brought up to date when it is asked, so
  // that a script which only writes pays nothing.
  struct NodeIndex {
    size_t known = 0;  // how many entries of `node_log_` it has
    std::unordered_map<Bytes, std::vector<size_t>> places;
  };
  template <typename AddTo>
  std::vector<NodeRef> look_up(NodeIndex& index, const Bytes& key, AddTo add_to);

  void drop_vectors(const Uuid16& element);

  Elements<Node> nodes_;
  std::vector<size_t> node_log_;  // the place of each record that was staged
  NodeIndex by_label_;
  std::unordered_map<std::string, NodeIndex> by_property_;
  Elements<Edge> edges_;
  std::vector<pb::SetVector> vectors_;
  std::unordered_map<Uuid16, std::vector<size_t>> vectors_of_;  // places in `vectors_`
  Incident incident_;
};

}  // namespace kelbrant::exec
