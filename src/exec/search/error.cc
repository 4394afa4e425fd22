#include "exec/search/error.h"

namespace kelbrant::exec::search {

std::string SearchError::message() const {
  switch (kind_) {
    case Kind::kExec:
    case Kind::kInference:
    case Kind::kOutOfMemory:
      return reason_;
    case Kind::kInvalidRecipe:
      return "invalid search recipe: " + reason_;
    case Kind::kUnsupportedGlobal:
      return "reranker unsupported on a global multi-shard search: " + reason_;
  }
  fatal("a search error has a kind");
}

}  // namespace kelbrant::exec::search
