// The postings of the terms that searches ask for, as long as there is room. The text index guards
// it: several threads at once may only use `find`.

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/bytes.h"
#include "index/text/cow.h"
#include "index/text/posting_list.h"

namespace kelbrant::index {

class PostingCache {
 public:
  enum class State : uint8_t { kAbsent, kLoading, kPresent };

  // A document's posting is now this; without a frequency it has none any more.
  struct Patch {
    Place place;
    std::optional<uint32_t> frequency;
  };

  struct Term {
    State state = State::kAbsent;
    Cow<PostingList> postings;

   private:
    friend class PostingCache;

    mutable std::atomic<bool> is_used = false;  // since it was last spared
    uint32_t holders = 0;                       // searches that want it to stay
    size_t bytes = 0;                           // as counted
    std::vector<Patch> missed;                  // since its loading began
  };

  explicit PostingCache(size_t max_bytes) : max_bytes_(max_bytes) {}

  // Null if the term is not here.
  const Cow<PostingList>* find(ByteView name) const;

  // The term stays where it is until it is released as often as it was held. Its name is what its
  // keys in the store have between the shard and the zero byte before the element.
  Term& hold(ByteView name);
  void release(Term& term) { --term.holders; }

  // Drops what has not been used for long, if there is too much.
  void make_room();

  // A term that is absent does not mind.
  void patch(ByteView name, const Patch& patch);

  // The postings were read after the term was marked as loading. What was patched since is added.
  void finish_loading(Term& term, PostingList postings);
  void fail_loading(Term& term);

  // All terms are absent, but for those that are being loaded. The results of that are of no use.
  void clear();

 private:
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };

  static void apply(const Patch& patch, PostingList& postings);
  void count(Term& term, size_t bytes);

  const size_t max_bytes_;
  size_t bytes_ = 0;
  std::unordered_map<Bytes, Term, Hash, std::equal_to<>> terms_;
};

}  // namespace kelbrant::index
