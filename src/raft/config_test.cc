#include "raft/config.h"

#include <tuple>

#include "base/testing/scoped_env.h"
#include "base/testing/test.h"

namespace kelbrant::raft {
namespace {

TEST(Config, MillisecondsBecomeTicks) {
  const std::pair<const char*, uint64_t> cases[] = {
      {nullptr, 20},
      {"", 20},
      {"0", 20},
      {"-5", 20},
      {" 300", 20},
      {"300x", 20},
      {"++3", 20},
      {"100000000000000000000", 20},
      {"+150", 15},
      {"5", 1},
      {"15", 2},
      {"1001", 101},
      {"18446744073709551615", 1844674407370955162},
  };
  for (const auto& [text, ticks] : cases) {
    ScopedEnv variable("KELBRANT_RAFT_HEARTBEAT_MS", text);
    EXPECT_EQ(driver_config(0).heartbeat_ticks, ticks) << (text ? text : "unset");
  }
}

TEST(Config, EachTimeoutIsLongerThanTheOneBefore) {
  const auto ticks = [](const char* heartbeat_ms, const char* min_ms, const char* max_ms) {
    ScopedEnv heartbeat("KELBRANT_RAFT_HEARTBEAT_MS", heartbeat_ms);
    ScopedEnv min("KELBRANT_RAFT_ELECTION_MIN_MS", min_ms);
    ScopedEnv max("KELBRANT_RAFT_ELECTION_MAX_MS", max_ms);
    const core::Config config = driver_config(0);
    EXPECT_OK(config.validate());
    return std::tuple(config.heartbeat_ticks, config.election_min_ticks, config.election_max_ticks);
  };
  EXPECT_EQ(ticks(nullptr, nullptr, nullptr), std::tuple(20, 100, 200));
  EXPECT_EQ(ticks("500", "300", nullptr), std::tuple(50, 51, 200));
  EXPECT_EQ(ticks(nullptr, nullptr, "400"), std::tuple(20, 100, 101));
}

TEST(Config, ALeaderWithALongerTimeoutTrustsItsLeaseNoLongerThanOthersGrantIt) {
  for (const auto& [min_ms, ticks] : {std::pair{"300", 30u}, {"1000", 100u}, {"3000", 100u}}) {
    const ScopedEnv variable("KELBRANT_RAFT_ELECTION_MIN_MS", min_ms);
    EXPECT_EQ(driver_config(0).lease_ticks, ticks);
  }
}

TEST(Config, HowLargeAMessageMayBe) {
  const std::pair<const char*, uint64_t> cases[] = {
      {nullptr, 16 << 20},
      {"0", 16 << 20},
      {"-8", 16 << 20},
      {"+8", 8 << 20},
      {"1", 1 << 20},
      {"257", kMaxMessageBytes},
      {"17592186044416", kMaxMessageBytes},
  };
  for (const auto& [text, bytes] : cases) {
    ScopedEnv variable("KELBRANT_RAFT_MAX_MSG_MB", text);
    EXPECT_EQ(max_raft_message_bytes(), bytes);
  }
}

TEST(Config, FetchTimeout) {
  for (const auto& [text, seconds] : {std::pair{"0", 300u}, {"abc", 300u}, {"+45", 45u}}) {
    ScopedEnv variable("KELBRANT_RAFT_SNAPSHOT_FETCH_TIMEOUT_S", text);
    EXPECT_EQ(fetch_timeout().count(), seconds);
    EXPECT_EQ(fetch_timeout(uint64_t{100} << 30).count(), seconds + (100 << 10));
  }
}

}  // namespace
}  // namespace kelbrant::raft
