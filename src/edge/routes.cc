#include "edge/routes.h"

#include <fmt/core.h>

namespace kelbrant::edge {

void Routes::add_raw(std::string_view path, CallKind kind, MethodOptions options,
                     std::function<Result<>(RawCall&)> handler) {
  const auto [entry, added] = table_.emplace(path, Route{kind, options, std::move(handler)});
  INVARIANT(added, fmt::format("{} has one handler", path));
  INVARIANT(options.may_block || !entry->second.streams_requests(),
            fmt::format("{} reads a stream, so it may block", path));
}

}  // namespace kelbrant::edge
