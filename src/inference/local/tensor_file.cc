#include "inference/local/tensor_file.h"

#include <bit>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include <fmt/core.h>
#include <fmt/ranges.h>

#include "inference/model/json.h"

namespace kelbrant::inference {
namespace {

constexpr uint64_t kMaxHeaderBytes = 64 << 20;

std::optional<uint64_t> whole_number(const Json& value) {
  if (!value.is_number_unsigned()) return std::nullopt;
  return value.get<uint64_t>();
}

// Nothing for a list of anything else.
std::optional<std::vector<uint64_t>> numbers_in(const Json* list) {
  if (list == nullptr || !list->is_array()) return std::nullopt;
  std::vector<uint64_t> numbers;
  for (const Json& value : *list) {
    const auto number = whole_number(value);
    if (!number) return std::nullopt;
    numbers.push_back(*number);
  }
  return numbers;
}

std::string plain_name(std::string_view name) {
  for (const std::string_view model : {"bert.", "roberta."}) {
    if (name.starts_with(model)) name.remove_prefix(model.size());
  }
  const auto renamed = [&](std::string_view old_end, std::string_view end) {
    return std::string(name.substr(0, name.size() - old_end.size())).append(end);
  };
  if (name.ends_with("LayerNorm.gamma")) return renamed("gamma", "weight");
  if (name.ends_with("LayerNorm.beta")) return renamed("beta", "bias");
  return std::string(name);
}

size_t width_of(std::string_view type) {
  return type == "F32" ? 4 : type == "F16" || type == "BF16" ? 2 : 0;
}

float from_half(uint16_t half) {
  const uint32_t sign = static_cast<uint32_t>(half & 0x8000) << 16;
  const uint32_t exponent = (half >> 10) & 0x1f;
  const uint32_t fraction = half & 0x3ff;
  if (exponent == 0) {
    const float value = static_cast<float>(fraction) * 0x1p-24F;
    return sign != 0 ? -value : value;
  }
  const uint32_t wide = exponent == 0x1f ? 0xff : exponent + (127 - 15);
  return std::bit_cast<float>(sign | wide << 23 | fraction << 13);
}

}  // namespace

kelbrant::Result<TensorFile, std::string> TensorFile::open(const std::string& path) {
  const auto text_of = [&](const IoError& error) { return path + ": " + error.message(); };
  const auto broken = [&](std::string_view how) { return fail(fmt::format("{}: {}", path, how)); };
  TensorFile tensors;
  auto file = FileSystem::real().open(path, OpenMode::kRead);
  if (!file) return fail(text_of(file.error()));
  const auto file_size = (*file)->size();
  if (!file_size) return fail(text_of(file_size.error()));

  uint64_t header_size = 0;
  if (*file_size < sizeof header_size) return broken("the file is cut off");
  Bytes header(sizeof header_size, '\0');
  if (const auto read = (*file)->read_exact_at(0, header); !read)
    return fail(text_of(read.error()));
  header_size = load_le<uint64_t>(header.data());
  const uint64_t room = *file_size - sizeof header_size;
  if (header_size > room || header_size > kMaxHeaderBytes) {
    return broken(fmt::format("a header of {} bytes does not fit", header_size));
  }
  header.resize(header_size);
  if (const auto read = (*file)->read_exact_at(sizeof header_size, header); !read) {
    return fail(text_of(read.error()));
  }
  const auto json = parse_json(header);
  if (!json || !json->is_object()) return broken("the header is no JSON object");

  const uint64_t data_size = room - header_size;
  for (const auto& [name, entry] : json->items()) {
    if (name == "__metadata__") continue;
    const auto shape = numbers_in(find_member(entry, "shape"));
    const auto place = numbers_in(find_member(entry, "data_offsets"));
    if (!shape || !place || place->size() != 2) {
      return broken(fmt::format("the entry of {} is broken", name));
    }
    const uint64_t begin = (*place)[0];
    const uint64_t end = (*place)[1];
    if (begin > end || end > data_size) {
      return broken(fmt::format("{} lies at {} to {}, but there are {} bytes of data", name, begin,
                                end, data_size));
    }
    tensors.tensors_.insert_or_assign(plain_name(name),
                                      Tensor{.type = text_at(entry, {"dtype"}).value_or(""),
                                             .shape = *shape,
                                             .begin = sizeof header_size + header_size + begin,
                                             .size = end - begin});
  }
  tensors.file_ = std::move(*file);
  return tensors;
}

kelbrant::Result<std::vector<float>, std::string> TensorFile::read(const std::string& name,
                                                                   const Shape& shape) const {
  const auto found = tensors_.find(name);
  if (found == tensors_.end()) return fail(fmt::format("the tensor {} is missing", name));
  const Tensor& tensor = found->second;
  if (tensor.shape != shape) {
    return fail(fmt::format("the tensor {} has the shape [{}] and not [{}]", name,
                            fmt::join(tensor.shape, ", "), fmt::join(shape, ", ")));
  }
  const size_t width = width_of(tensor.type);
  if (width == 0) return fail(fmt::format("the tensor {} is of the type {}", name, tensor.type));
  // Divide the size by each side, because the product of a shape can overflow.
  uint64_t count = tensor.size / width;
  for (const uint64_t side : shape) count = side == 0 || count % side != 0 ? 0 : count / side;
  if (count != 1 || tensor.size % width != 0) {
    return fail(
        fmt::format("the tensor {} has {} bytes, which do not fit its shape", name, tensor.size));
  }
  std::vector<float> values(tensor.size / width);
  // 16-bit numbers are read into the upper half of the buffer, and widened in place from the front.
  char* const bytes = reinterpret_cast<char*>(values.data() + values.size()) - tensor.size;
  if (const auto read = file_->read_exact_at(tensor.begin, {bytes, tensor.size}); !read) {
    return fail(fmt::format("the tensor {}: {}", name, read.error().message()));
  }
  if (width == 2) {
    const bool is_half = tensor.type == "F16";
    for (size_t i = 0; i < values.size(); ++i) {
      const auto narrow = load_le<uint16_t>(bytes + 2 * i);
      values[i] = is_half ? from_half(narrow) : std::bit_cast<float>(uint32_t{narrow} << 16);
    }
  }
  return values;
}

}  // namespace kelbrant::inference
