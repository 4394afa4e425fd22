// The weights of a model, as `model.safetensors` keeps them:
//
//   u64 length of the header | the header | the numbers of all tensors
//
// in little-endian order. The header is a JSON object that gives each tensor's type, shape and
// place. Nothing in a file is trusted: each place is checked before it is read.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/files/file.h"

namespace kelbrant::inference {

class TensorFile {
 public:
  using Shape = std::vector<uint64_t>;

  static kelbrant::Result<TensorFile, std::string> open(const std::string& path);

  // Names are without the "bert." or "roberta." of their model, and those of layer norms in their
  // newer form.
  bool has(const std::string& name) const { return tensors_.contains(name); }

  // In row-major order, whatever the type in the file. Another shape is an error.
  kelbrant::Result<std::vector<float>, std::string> read(const std::string& name,
                                                         const Shape& shape) const;

 private:
  struct Tensor {
    std::string type;
    Shape shape;
    uint64_t begin = 0;  // in the file
    uint64_t size = 0;   // in bytes
  };

  std::unique_ptr<File> file_;
  std::map<std::string, Tensor> tensors_;
};

}  // namespace kelbrant::inference
