// The conditions that a delegation puts on the arguments of the calls it allows, as UCAN 1.0
// defines them:
//
//   ["==", ".pack_cid", bytes]    also !=, and for numbers >, >=, <, <=
//   ["like", ".name", "a*"]       * stands for anything, \* for itself
//   ["and", [...]]                also "or"; ["not", ...]
//   ["any", ".items", [...]]      of a list or map, also "all"
//
// A selector is a path into the arguments: .name["other name"][0][-1][1:3][], where [] lists the
// values of a map, and a ? after a step gives null instead of an error if there is no such value.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "authz/encoding/dag_cbor.h"
#include "base/result.h"

namespace kelbrant::authz {

struct Selector {
  struct Field {
    std::string name;
  };
  struct Index {
    int64_t index;  // from the end, if it is negative
  };
  struct Slice {
    std::optional<int64_t> begin, end;
  };
  struct Values {};
  struct Step {
    std::variant<Field, Index, Slice, Values> what;
    bool is_optional = false;
  };

  static Result<Selector> parse(std::string_view text);

  std::string text;
  std::vector<Step> steps;
};

struct Statement {
  enum class Kind : uint8_t {
    kEqual,
    kNotEqual,
    kGreater,
    kGreaterOrEqual,
    kLess,
    kLessOrEqual,
    kLike,
    kAnd,
    kOr,
    kNot,
    kAll,
    kAny,
  };

  static Statement equal(std::string_view selector, Cbor value);
  static Statement any_of(std::vector<Statement> statements);

  static Result<Statement> from_cbor(const Cbor& cbor);
  Cbor to_cbor() const;

  Kind kind;
  Selector selector;             // not of and, or, not
  Cbor value;                    // of a comparison, or the pattern
  std::vector<Statement> inner;  // exactly one for not, all and any
};

using Policy = std::vector<Statement>;

Result<Policy> policy_from_cbor(const Cbor& cbor);
Cbor policy_to_cbor(const Policy& policy);

// Fails with the first statement that does not hold for the arguments, or cannot be evaluated.
Result<> check_policy(const Policy& policy, const Cbor& arguments);

}  // namespace kelbrant::authz
