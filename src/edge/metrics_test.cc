#include "edge/metrics.h"

#include <map>

#include <fmt/core.h>

#include "base/testing/test.h"
#include "edge/testing/raw_http2.h"
#include "edge/testing/test_port.h"

namespace kelbrant::edge {
namespace {

using namespace std::chrono_literals;
using Counts = std::map<std::string, uint64_t>;

Counts counts_of(const RpcMetricsSnapshot& snapshot) {
  Counts counts;
  for (const MethodStat& row : snapshot.methods) counts[row.method] = row.count;
  return counts;
}

TEST(Metrics, GiveTheUpperBoundOfABucket) {
  const std::pair<std::chrono::nanoseconds, double> cases[] = {
      {0us, 0.002},    {1us, 0.002},    {2us, 0.004},       {3us, 0.004},    {1ms, 1.024},
      {1023us, 1.024}, {1024us, 2.048}, {200s, 268435.456}, {1h, 268435.456}};
  for (const auto& [elapsed, bound] : cases) {
    MethodMetrics method;
    method.record(elapsed);
    EXPECT_EQ(method.snapshot().percentile_ms(0.5), bound) << elapsed.count();
  }

  MethodMetrics method;
  EXPECT_EQ(method.snapshot().percentile_ms(0.5), 0);
  for (int i = 0; i < 99; ++i) method.record(1us);
  method.record(1500ms);
  EXPECT_EQ(method.snapshot().percentile_ms(0), 0.002);
  EXPECT_EQ(method.snapshot().percentile_ms(0.99), 0.002);
  EXPECT_EQ(method.snapshot().percentile_ms(1), 2097.152);
}

TEST(Metrics, SumUpByPath) {
  RpcMetrics metrics;
  for (int i = 0; i < 100; ++i)
    metrics.record("/kelbrant.v1.B/X", i < 94 ? 1ms : i < 98 ? 3ms : 5ms);
  metrics.record("/kelbrant.v1.A/X", 1ms);
  metrics.record("/kelbrant.v1", 1ms);
  const RpcMetricsSnapshot all = metrics.snapshot();
  const double seconds = std::max<uint64_t>(all.uptime_secs, 1);
  EXPECT_EQ(all.total_requests, 101);
  EXPECT_EQ(all.qps, 101 / seconds);
  ASSERT_EQ(all.methods.size(), 2);
  EXPECT_THAT(all.methods[1], testing::FieldsAre("/kelbrant.v1.B/X", 100, 100 / seconds, 1.024,
                                                 4.096, 8.192, testing::DoubleEq(1.16)));
}

TEST(Metrics, KeepABoundedNumberOfInventedPaths) {
  RpcMetrics metrics;
  metrics.served("/kelbrant.v1.Served/Late");
  metrics.served("/kelbrant.v1.Served/Never");
  const std::string longest = "/kelbrant.v1." + std::string(243, 'x');
  for (const std::string& path : {longest, longest + 'x', std::string("/kelbrant.v1.\xff")}) {
    metrics.record(path, 1ms);
  }
  for (int i = 0; i < 1100; ++i) metrics.record(fmt::format("/kelbrant.v1.{}", i), 1ms);
  metrics.record("/kelbrant.v1.Served/Late", 1ms);
  metrics.record(longest, 1ms);

  Counts counts = counts_of(metrics.snapshot());
  EXPECT_EQ(counts.size(), 1024 + 2);
  EXPECT_EQ(counts[longest], 2);
  EXPECT_EQ(counts["/kelbrant.v1.Served/Late"], 1);
  EXPECT_EQ(counts["/kelbrant.v1.*"], 2 + 1100 - 1023);
}

TEST(Metrics, CountTheCallsThatGotTheirHeaders) {
  const TestPort port;
  RawHttp2 client(port.address());
  client.socket().send(reset_frame(client.open("Wait")));
  client.call("Echo", framed(""));
  client.call("Echo", framed(""), {{"content-type", "application/grpc-web"}});
  client.call("Echo", "", {{":method", "OPTIONS"}});
  client.call("Fail", framed("5 no"));
  client.call("Nothing", framed(""));
  client.call("/other.Service/Echo", framed(""));
  const uint32_t endless = client.open("Repeat");
  client.send_all(endless, framed("2 1 3600000"));
  while (client[endless].body.empty()) ASSERT_TRUE(client.read_frame());
  EXPECT_EQ(counts_of(port.metrics()), (Counts{{test_path("Echo"), 2},
                                               {test_path("Fail"), 1},
                                               {test_path("Nothing"), 1},
                                               {test_path("Repeat"), 1}}));
}

}  // namespace
}  // namespace kelbrant::edge
