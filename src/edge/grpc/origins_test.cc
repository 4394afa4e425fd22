#include "edge/grpc/origins.h"

#include "base/testing/test.h"

namespace kelbrant::edge {
namespace {

TEST(Origins, APageMayCallItsOwnHostIfThatIsTheNodes) {
  const Origins open(false, {"Node-1", "kelbrant.example"}), gated(true, {});
  const struct {
    std::string_view origin, host;
    bool may_call;
  } cases[] = {{"http://127.0.0.1:8080", "127.0.0.1:50051", true},
               {"https://[::1]", "[::1]:50051", true},
               {"http://localhost:8080", "localhost:50051", true},
               {"http://node-1:8080", "NODE-1:50051", true},
               {"https://kelbrant.example", "kelbrant.example", true},
               {"http://localhost:8080", "127.0.0.1:50051", false},
               {"https://page.example", "127.0.0.1:50051", false},
               {"http://page.example:50051", "page.example:50051", false},
               {"http://127.0.0.1.page.example", "127.0.0.1.page.example", false},
               {"http://[::1]", "[::2]:50051", false},
               {"null", "127.0.0.1:50051", false},
               {"null", "", false},
               {"http://", "", false},
               {"", "", false}};
  for (const auto& [origin, host, may_call] : cases) {
    Metadata headers;
    headers.add("host", host);
    EXPECT_TRUE(open.admit(headers));
    headers.add("origin", origin);
    EXPECT_EQ(open.admit(headers), may_call) << origin << ' ' << host;
    EXPECT_TRUE(gated.admit(headers));
  }
}

}  // namespace
}  // namespace kelbrant::edge
