#include "edge/grpc/headers.h"

#include "base/testing/test.h"

namespace kelbrant::edge {
namespace {

using namespace std::chrono_literals;

TEST(Headers, ReadATimeoutOrIgnoreIt) {
  const std::pair<std::string_view, std::chrono::nanoseconds> good[] = {
      {"2H", 2h}, {"3M", 3min}, {"99999999S", 99999999s}, {"5m", 5ms}, {"06u", 6us}, {"0n", 0ns}};
  for (const auto& [text, timeout] : good) EXPECT_EQ(parse_timeout(text), timeout) << text;
  for (const char* text : {"", "S", "12", "1s", "-1S", "+1S", "1 S", "123456789n", "99999999H"}) {
    EXPECT_EQ(parse_timeout(text), std::nullopt) << text;
  }
}

TEST(Headers, CutAStatusToWhatClientsTake) {
  const auto lines = [](std::string text, Bytes details = {}) {
    return Trailers({StatusCode::kInternal, std::move(text), std::move(details)}, {}).web_lines();
  };
  constexpr size_t kRoom = 8192 - (11 + 2 + 32) - (12 + 32);
  const std::string start = "grpc-status:13\r\ngrpc-message:";
  const std::string full(kRoom, 'x');
  EXPECT_EQ(lines(" a%\n\xff ü "), start + "%20a%25%0A%FF %C3%BC%20\r\n");
  EXPECT_EQ(lines(full + "y"), start + full + "\r\n");
  EXPECT_EQ(lines(full.substr(8) + "€"), start + full.substr(8) + "\r\n");
  EXPECT_EQ(lines(full.substr(1) + " y"), start + full.substr(1) + "\r\n");
  EXPECT_EQ(lines(full, "abc"),
            start + full.substr(23 + 4 + 32) + "\r\ngrpc-status-details-bin:YWJj\r\n");
  EXPECT_EQ(lines("text", Bytes(7000, 'd')), start + "text\r\n");
}

}  // namespace
}  // namespace kelbrant::edge
