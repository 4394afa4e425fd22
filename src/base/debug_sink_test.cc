#include "base/debug_sink.h"

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(DebugSink, DropsEverythingUntilOneIsInstalled) {
  struct Recorder final : DebugSink {
    void emit(DebugRecord record) override { titles.push_back(record.title); }
    bool enabled() const override { return true; }
    std::vector<std::string> titles;
  };
  EXPECT_FALSE(global_sink()->enabled());
  global_sink()->emit({.title = "lost"});

  const auto recorder = std::make_shared<Recorder>();
  install_global_sink(recorder);
  EXPECT_TRUE(global_sink()->enabled());
  global_sink()->emit({.title = "kept"});
  EXPECT_THAT(recorder->titles, testing::ElementsAre("kept"));
  install_global_sink(noop_sink());
}

}  // namespace
}  // namespace kelbrant
