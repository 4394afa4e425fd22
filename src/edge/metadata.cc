#include "edge/metadata.h"

#include <fmt/core.h>

#include "base/text/base64.h"
#include "edge/grpc/http.h"

namespace kelbrant::edge {
namespace {

constexpr size_t kUsualSize = 256;
constexpr size_t kSizesSize = 2 * sizeof(uint32_t);

}  // namespace

void Metadata::add(std::string_view name, std::string_view value) {
  if (packed_.empty()) packed_.reserve(kUsualSize);
  append_le<uint32_t>(packed_, name.size());
  append_le<uint32_t>(packed_, value.size());
  packed_.append(name).append(value);
}

std::optional<std::string_view> Metadata::text(std::string_view name) const {
  for (ByteView rest = packed_; !rest.empty();) {
    const size_t name_size = load_le<uint32_t>(rest.data());
    const size_t value_size = load_le<uint32_t>(rest.data() + sizeof(uint32_t));
    rest.remove_prefix(kSizesSize);
    if (rest.substr(0, name_size) == name) return rest.substr(name_size, value_size);
    rest.remove_prefix(name_size + value_size);
  }
  return std::nullopt;
}

Result<std::optional<Bytes>> Metadata::binary(std::string_view name) const {
  const std::optional<std::string_view> values = text(name);
  if (!values) return std::nullopt;
  // Proxies and browsers join repeated headers with commas.
  std::optional<Bytes> value = from_base64(trim_blanks(values->substr(0, values->find(','))));
  if (!value) return fail(invalid_argument(fmt::format("invalid {} encoding", name)));
  return value;
}

}  // namespace kelbrant::edge
