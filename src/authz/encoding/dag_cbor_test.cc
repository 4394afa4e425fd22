#include "authz/encoding/dag_cbor.h"

#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

std::string decoded(std::string_view digits) {
  const Bytes bytes = hex_bytes(digits);
  const auto value = Cbor::decode(bytes);
  if (!value) return value.error().message();
  EXPECT_EQ(value->encode(), bytes);
  return value->debug_text();
}

TEST(DagCbor, ReadsEachValueInItsOneForm) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"f6", "null"},
      {"f5", "true"},
      {"17", "23"},
      {"1818", "24"},
      {"1bffffffffffffffff", "18446744073709551615"},
      {"3bffffffffffffffff", "-18446744073709551616"},
      {"fb3ff8000000000000", "1.5"},
      {"4200ff", "h'00ff'"},
      {"62c3bc", "\"ü\""},
      {"83010243ffffff", "[1, 2, h'ffffff']"},
      {"a3616201626161f4626162a0", R"({"b": 1, "aa": false, "ab": {}})"},
      {"d82a582500015512200000000000000000000000000000000000000000000000000000000000000000",
       "bafkreiaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa"},
  };
  for (const auto& [digits, text] : cases) EXPECT_EQ(decoded(digits), text);
}

TEST(DagCbor, RefusesEverythingElse) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "byte 0: the value is cut off"},
      {"0000", "byte 1: there are bytes behind the value"},
      {"1817", "byte 2: a number is not minimal"},
      {"1900ff", "byte 3: a number is not minimal"},
      {"580100", "byte 2: a number is not minimal"},
      {"5f4100ff", "byte 1: lengths must be definite"},
      {"1c", "byte 1: lengths must be definite"},
      {"5bffffffffffffffff", "byte 9: the value is cut off"},
      {"9bffffffffffffffff00", "byte 10: the value is cut off"},
      {"61ff", "byte 2: a text is not UTF-8"},
      {"a10001", "byte 2: a key is not a text"},
      {"a2616100616100", "byte 6: keys are repeated or not in order"},
      {"a262616100616200", "byte 7: keys are repeated or not in order"},
      {"c100", "byte 1: unknown tag"},
      {"d82a4101", "byte 4: a link is not a CID"},
      {"d82a00", "byte 3: a link is not a byte string"},
      {"f93c00", "byte 3: a float does not have 64 bits"},
      {"fb7ff8000000000000", "byte 9: a float is not finite"},
      {"fb7ff0000000000000", "byte 9: a float is not finite"},
      {"f7", "byte 1: unknown simple value"},
      {"f814", "byte 2: unknown simple value"},
  };
  for (const auto& [digits, problem] : cases) {
    EXPECT_EQ(decoded(digits), "DAG-CBOR, " + std::string(problem)) << digits;
  }
  const auto nested = [](size_t levels) {
    return error_text(Cbor::decode(Bytes(levels, '\x81') + '\0'));
  };
  EXPECT_EQ(nested(Cbor::kMaxDepth), kNoError);
  EXPECT_EQ(nested(Cbor::kMaxDepth + 1), "DAG-CBOR, byte 129: values are nested too deeply");
  EXPECT_EQ(error_text(Cbor::decode(hex_bytes("992000") + Bytes(8192, '\0'))),
            "DAG-CBOR, byte 8194: there are too many values");
}

}  // namespace
}  // namespace kelbrant::authz
