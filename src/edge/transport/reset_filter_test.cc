#include "edge/transport/reset_filter.h"

#include "base/testing/test.h"
#include "edge/testing/raw_http2.h"

namespace kelbrant::edge {
namespace {

TEST(ResetFilter, DropsOnlyResetsOfUnopenedStreamsWhereverTheInputIsCut) {
  const std::pair<Bytes, bool> frames[] = {
      {"preface", true},
      {reset_frame(1), false},
      {http2_frame(FrameType::kHeaders, 4, 3, "h"), true},
      {reset_frame(5), false},
      {reset_frame(7), false},
      {http2_frame(FrameType::kData, 0, 3, reset_frame(9)), true},
      {http2_frame(FrameType::kData, 1, 3, ""), true},
      {reset_frame(3), true},
      {reset_frame(0), true},
      {http2_frame(FrameType::kReset, 0, 9, "too long"), true}};
  Bytes input, expected;
  for (const auto& [frame, passes] : frames) {
    input += frame;
    if (passes) expected += frame;
  }
  for (size_t step = 1; step <= input.size(); ++step) {
    ResetFilter filter(frames[0].first.size());
    Bytes passed;
    for (size_t at = 0; at < input.size(); at += step) {
      filter.feed(ByteView(input).substr(at, step), [&](ByteView part) { passed += part; });
    }
    ASSERT_EQ(passed, expected) << step;
  }
}

}  // namespace
}  // namespace kelbrant::edge
