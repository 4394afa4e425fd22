// Prompt templates, in a part of the Jinja language: output, `if`, `for` with `loop`, `set`,
// comments, white-space control, members and subscripts, comparisons, `and`, `or`, `not`, `in`,
// `is defined`, `is none`, and the filters `length`, `join`, `default`, `upper`, `lower`, `trim`
// and `tojson`, which escapes only `<`. Anything else does not compile.
//
// Using an undefined value is an error. Values are never read as templates themselves. The time and
// memory that a template can take are bounded.

#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"
#include "inference/model/json_fwd.h"

namespace kelbrant::inference {

// The error names the line.
template <typename T>
using TemplateResult = kelbrant::Result<T, std::string>;

// Any thread may render it.
class Template {
 public:
  static TemplateResult<Template> compile(std::string_view source);

  Template(Template&&) noexcept;
  Template& operator=(Template&&) noexcept;
  ~Template();

  // The members of the context are the template's variables.
  TemplateResult<std::string> render(const Json& context) const;

  struct Block;

 private:
  explicit Template(std::unique_ptr<Block> root);

  std::unique_ptr<Block> root_;
};

}  // namespace kelbrant::inference
