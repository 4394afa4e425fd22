// The interface that services and gates are written against.

#include "edge/routes.h"

#include <deque>
#include <future>
#include <latch>
#include <stop_token>

#include "base/testing/test.h"
#include "base/text/hex.h"
#include "base/threads/computing_turn.h"
#include "edge/testing/raw_http2.h"
#include "edge/testing/test_port.h"
#include "wire/pb/effects.h"
#include "wire/pb/query.h"

namespace kelbrant::edge {
namespace {

using testing::StartsWith;
using Question = pb::GenerateRequest;
using Answer = pb::GenerateResponse;

constexpr wire::Method<Question, Answer, wire::Streaming::kNone> kAsk{"/test/Ask"};
constexpr wire::Method<Question, Answer, wire::Streaming::kClient> kJoin{"/test/Join"};
constexpr wire::Method<Question, Answer, wire::Streaming::kServer> kTell{"/test/Tell"};

Bytes question(std::string text) { return framed(wire::encode(Question{.user = std::move(text)})); }
Bytes answer(std::string text) { return framed(wire::encode(Answer{.text = std::move(text)})); }

TEST(Routes, DecodeRequestsAndEncodeReplies) {
  Routes routes;
  routes.add(kAsk, [](Call&, Question asked) -> Result<Answer> {
    if (asked.user == "refuse") return fail(not_found("no"));
    return Answer{asked.user == "garble" ? "\xff" : asked.user + "!"};
  });
  routes.add(kJoin, [](Call&, Reader<Question>& parts) -> Result<Answer> {
    Answer joined;
    while (const auto part = TRY(parts.next())) joined.text += part->user;
    return joined;
  });
  routes.add(kTell, [](Call&, Question asked, Writer<Answer> answers) -> Result<> {
    TRY(answers.send({"first"}));
    // Even a handler that ignores a failure cannot make it pass for success.
    (void)answers.send({asked.user == "garble" ? "\xff" : "second"});
    if (asked.user == "refuse") return fail(aborted("enough"));
    return {};
  });
  const TestPort port({}, std::move(routes));

  const struct {
    std::string_view path;
    Bytes request, reply;
    std::string status;
  } cases[] = {{kAsk.path, question("a"), answer("a!"), "0"},
               {kAsk.path, question("refuse"), "", "5 no"},
               {kAsk.path, question("garble"), "", "13 "},
               {kAsk.path, framed("\xff"), "", "13 failed to decode"},
               {kJoin.path, question("a") + question("b"), answer("ab"), "0"},
               {kJoin.path, "", answer(""), "0"},
               {kJoin.path, question("a") + framed("\xff"), "", "13 failed to decode"},
               {kTell.path, question(""), answer("first") + answer("second"), "0"},
               {kTell.path, question("refuse"), answer("first") + answer("second"), "10 enough"},
               {kTell.path, question("garble"), answer("first"), "13 "}};
  RawHttp2 client(port.address());
  for (const auto& [path, request, reply, status] : cases) {
    const RawHttp2::Stream call = client.call(path, request);
    EXPECT_EQ(call.body, reply) << path << ' ' << status;
    EXPECT_THAT(call.status(), StartsWith(status)) << path;
  }
}

Bytes repeated(std::string_view piece, size_t count) {
  Bytes bytes;
  for (size_t i = 0; i < count; ++i) bytes += piece;
  return bytes;
}

TEST(Routes, RefuseRequestsThatOutgrowTheirMemory) {
  const TestPort port({.memory = std::make_shared<Ledger>(256 << 20)});
  RawHttp2 client(port.address());
  const Bytes hostile = framed(repeated(hex_bytes("52 00"), 2 << 20));
  EXPECT_THAT(client.call("Decode", hostile).status(), StartsWith("8 failed to decode"));

  // These grow as much as honest ones can, and all at once.
  const pb::EffectsBatch batch{
      .effects = std::vector(50'000, pb::Effect::put_node({.uuid = Bytes(16, 'u')}))};
  const Bytes request = framed(wire::encode(batch));
  std::vector<uint32_t> calls;
  for (int i = 0; i < 8; ++i) {
    calls.push_back(client.open("/kelbrant.v1.LargeTest/Decode"));
    client.send_all(calls.back(), request);
  }
  for (const uint32_t call : calls) {
    EXPECT_EQ(client.await_end(call).status(), "0");
    EXPECT_EQ(client[call].body, framed(std::to_string(request.size() - 5)));
  }
}

TEST(Routes, AHandlerHasMemoryAtOnceOrBeginsAnew) {
  std::atomic<int> served = 0;
  std::latch first_ends(1);
  Routes routes;
  const auto keep = [&](RawCall& call) -> Result<> {
    const Bytes name = *TRY(call.read());
    if (const auto kept = call.keep(name == "greedy" ? 60 << 20 : 25 << 20); !kept) {
      call.begin_anew();
      return fail(kept.error());
    }
    ++served;
    if (name == "first" || name == "slow") first_ends.wait();
    return call.write(name);
  };
  routes.add_raw("/Keep", CallKind::kUnary, {}, keep);
  routes.add_raw("/Wait", CallKind::kUnary, {.may_begin_anew = true}, keep);
  const TestPort port({.memory = std::make_shared<Ledger>(64 << 20)}, std::move(routes));
  RawHttp2 client(port.address());
  const uint32_t first = client.open("/Wait");
  client.send_all(first, framed("first"));
  EXPECT_TRUE(eventually([&] { return served == 1; }));
  EXPECT_THAT(client.call("/Keep", framed("")).status(), StartsWith("8 Your calls need"));
  // Another caller has an account of his own.
  EXPECT_EQ(RawHttp2(port.address()).call("/Keep", framed("")).status(), "0");
  EXPECT_EQ(client.call("/Wait", framed("later")).body, framed("later"));
  EXPECT_THAT(client.call("/Wait", framed("greedy")).status(), StartsWith("8 Your calls need"));

  // However many slow ones a caller has, others do not wait for them, even if he has left.
  std::vector<uint32_t> slow;
  for (int i = 0; i < 4; ++i) {
    slow.push_back(client.open("/Wait"));
    client.send_all(slow.back(), framed("slow"));
  }
  EXPECT_TRUE(eventually([&] { return served == 4; }));
  client.socket().send(reset_frame(slow.front()));
  RawHttp2 other(port.address());
  const uint32_t holding = other.open("/Keep");
  other.send_all(holding, framed("first"));
  EXPECT_TRUE(eventually([&] { return served >= 5; }));
  EXPECT_EQ(other.call("/Wait", framed("last")).body, framed("last"));
  first_ends.count_down();
  for (const uint32_t call : {first, slow.back()}) EXPECT_EQ(client.await_end(call).status(), "0");
  EXPECT_EQ(other.await_end(holding).status(), "0");
}

TEST(Routes, WhoeverHoldsAllThatHeMayKeepsHisConnection) {
  std::latch ends(1);
  std::atomic<bool> holds_all = false;
  Routes routes;
  routes.add_raw("/Hold", CallKind::kUnary, {}, [&](RawCall& call) -> Result<> {
    while (call.keep(1 << 10)) {
    }
    holds_all = true;
    ends.wait();
    return call.write("");
  });
  routes.add_raw("/Ask", CallKind::kUnary, {},
                 [](RawCall& call) -> Result<> { return call.write(*TRY(call.read())); });
  const TestPort port({.memory = std::make_shared<Ledger>(64 << 20)}, std::move(routes));
  RawHttp2 client(port.address());
  std::vector<uint32_t> calls = {client.open("/Hold")};
  client.send_all(calls.back(), framed(""));
  EXPECT_TRUE(eventually([&] { return holds_all.load(); }));
  for (int i = 0; i < 100; ++i) {
    calls.push_back(client.open("/Ask"));
    client.send_all(calls.back(), framed(Bytes(10'000, 'x')));
  }
  ends.count_down();
  for (const uint32_t call : calls) EXPECT_EQ(client.await_end(call).status(), "0");
}

// It may have changed something, and whoever learns that it has failed repeats it.
TEST(Routes, WhatMayBeginAnewIsAnsweredHoweverLittleRoomThereIs) {
  Routes routes;
  const auto answer = [](RawCall& call) -> Result<> {
    TRY(call.read());
    return call.write(Bytes(6'500'000, 'x'));
  };
  routes.add_raw("/Read", CallKind::kUnary, {}, answer);
  routes.add_raw("/Write", CallKind::kUnary, {.may_begin_anew = true}, answer);
  const TestPort port({.memory = std::make_shared<Ledger>(8 << 20)}, std::move(routes));
  RawHttp2 client(port.address());
  EXPECT_THAT(client.call("/Read", framed("")).status(), StartsWith("8 Your calls need"));
  EXPECT_EQ(client.call("/Write", framed("")).status(), "0");
}

TEST(Routes, AnswersThatNobodyReadsLeaveOthersRoomForALargeRequest) {
  Routes routes;
  std::atomic<int> answered = 0;
  routes.add_raw("/Write", CallKind::kUnary, {.may_begin_anew = true},
                 [&](RawCall& call) -> Result<> {
                   const Bytes request = *TRY(call.read());
                   ++answered;
                   return call.write(Bytes(request.empty() ? 1 << 20 : 0, 'x'));
                 });
  const TestPort port({.memory = std::make_shared<Ledger>(64 << 20)}, std::move(routes));
  RawHttp2 idle(port.address(), 0);
  for (int i = 0; i < 80; ++i) idle.send_all(idle.open("/Write"), framed(""));
  EXPECT_TRUE(eventually([&] { return answered == 80; }));
  EXPECT_TRUE(idle.sync());
  const Bytes large = framed(Bytes(1'200'000, 'x'));
  EXPECT_EQ(RawHttp2(port.address()).call("/Write", large, {{"grpc-timeout", "5S"}}).status(), "0");
}

// What those who wait have in memory is nothing that they wait for.
TEST(Routes, HoweverManyCallsBeginAnewEachHasItsTurn) {
  constexpr int kCalls = 200;
  std::atomic<int> begun = 0;
  std::latch first_ends(1);
  Routes routes;
  routes.add_raw("/Wait", CallKind::kUnary, {.may_begin_anew = true},
                 [&](RawCall& call) -> Result<> {
                   TRY(call.read());
                   const bool is_first = begun++ == 0;
                   if (const auto kept = call.keep(is_first ? 25 << 20 : 40 << 20); !kept) {
                     call.begin_anew();
                     return fail(kept.error());
                   }
                   if (is_first) first_ends.wait();
                   return call.write("");
                 });
  const TestPort port({.memory = std::make_shared<Ledger>(64 << 20)}, std::move(routes));
  RawHttp2 client(port.address());
  std::vector<uint32_t> calls;
  for (int i = 0; i < kCalls; ++i) {
    calls.push_back(client.open("/Wait"));
    client.send_all(calls.back(), framed(Bytes(60'000, 'x')));
  }
  EXPECT_TRUE(eventually([&] { return begun >= kCalls; }));
  first_ends.count_down();
  for (const uint32_t call : calls) EXPECT_EQ(client.await_end(call).status(), "0");
}

// A stream whose handler has returned, and whose writer the test holds.
struct Subscription {
  explicit Subscription(uint32_t reply_window = 1 << 30)
      : port({}, routes()), client(port.address(), reply_window), stream(client.open(kTell.path)) {
    client.send_all(stream, question(""));
    writer = handed_over.get_future().get();
  }

  Routes routes() {
    Routes routes;
    routes.add(kTell,
               [this](Call&, Question, Writer<Answer> answers) -> Result<> {
                 handed_over.set_value(std::move(answers));
                 return {};
               },
               {.may_block = false, .queued_replies = 256});
    return routes;
  }

  std::promise<Writer<Answer>> handed_over;
  TestPort port;
  RawHttp2 client;
  uint32_t stream;
  std::optional<Writer<Answer>> writer;
};

TEST(Routes, AStreamStaysOpenUntilItsLastWriterIsGone) {
  Subscription feed;
  ASSERT_TRUE(feed.client.sync());
  EXPECT_EQ(feed.client[feed.stream].fields[":status"], "200");
  std::optional<Writer<Answer>> copy = feed.writer;
  feed.writer.reset();
  EXPECT_OK(copy->send({"late"}));
  copy.reset();
  EXPECT_EQ(feed.client.await_end(feed.stream).status(), "0");
  EXPECT_EQ(feed.client[feed.stream].body, answer("late"));
}

TEST(Routes, AWriterDropsOrWaitsWhenTheCallerDoesNotReadAndCancellationWakesIt) {
  Subscription feed(0);
  const Answer large{Bytes(100'000, 'x')};
  ASSERT_OK(feed.writer->send(large));
  ASSERT_TRUE(feed.client.sync());  // this one has left the queue, and is stuck
  for (int i = 0; i < 256; ++i) ASSERT_EQ(feed.writer->try_send(large), Offer::kTaken);
  EXPECT_EQ(feed.writer->try_send(large), Offer::kFull);

  std::latch stopped(1);
  const std::stop_callback on_stop(feed.writer->call().stop_token(), [&] { stopped.count_down(); });
  auto waiting = std::async(std::launch::async, [&] { return feed.writer->send(large); });
  feed.client.socket().send(reset_frame(feed.stream));
  EXPECT_THAT(error_text(waiting.get()), StartsWith("CANCELLED"));
  stopped.wait();
  EXPECT_EQ(feed.writer->try_send({}), Offer::kClosed);
}

TEST(Routes, AWriterMayOutliveTheServer) {
  Subscription feed;
  feed.port.stop();
  EXPECT_TRUE(feed.writer->call().cancelled());
  EXPECT_TRUE(feed.writer->call().stop_token().stop_requested());
  feed.writer->send_headers();
  EXPECT_EQ(feed.writer->try_send({}), Offer::kClosed);
}

TEST(Routes, AnotherThreadMayAnswerAUnaryCall) {
  Mutex mutex;
  std::deque<Writer<Answer>> open;
  const auto take = [&] {
    EXPECT_TRUE(eventually([&] { return MutexLock(mutex), !open.empty(); }));
    const MutexLock lock(mutex);
    Writer<Answer> writer = std::move(open.front());
    open.pop_front();
    return writer;
  };
  Routes routes;
  routes.add(kAsk, [&](Call& call, Question, Writer<Answer> writer) -> Result<> {
    TRY(call.keep(25 << 20));
    const MutexLock lock(mutex);
    open.push_back(std::move(writer));
    return {};
  });
  TestPort port({.memory = std::make_shared<Ledger>(64 << 20)}, std::move(routes));
  RawHttp2 client(port.address());
  const auto ask = [&] {
    const uint32_t call = client.open(kAsk.path);
    client.send_all(call, question(""));
    return call;
  };
  const uint32_t first = ask();
  std::optional<Writer<Answer>> writer = take();
  // What the first call keeps still counts.
  EXPECT_THAT(client.await_end(ask()).status(), StartsWith("8 "));
  writer->answer(Answer{"late"});
  writer.reset();
  EXPECT_EQ(client.await_end(first).status(), "0");
  EXPECT_EQ(client[first].body, answer("late"));

  const uint32_t second = ask();
  writer = take();
  writer->answer(fail(not_found("no")));
  writer.reset();
  EXPECT_EQ(client.await_end(second).status(), "5 no");

  const uint32_t forgotten = ask();
  writer = take();
  writer.reset();
  EXPECT_THAT(client.await_end(forgotten).status(), StartsWith("13 "));

  ask();
  writer = take();
  port.stop();
  EXPECT_THAT(error_text(writer->send({"too late"})), StartsWith("CANCELLED"));
}

TEST(Routes, HandlersThatBlockDoNotWaitForEachOther) {
  constexpr int kCalls = 200;
  std::latch all_here(kCalls);
  Routes routes;
  routes.add(kAsk, [&](Call&, Question) -> Result<Answer> {
    ComputingTurn::pass_on();
    all_here.arrive_and_wait();
    return Answer{};
  });
  const TestPort port({}, std::move(routes));
  RawHttp2 client(port.address());
  for (int i = 0; i < kCalls; ++i) client.send_all(client.open(kAsk.path), question(""));
  for (int i = 0; i < kCalls; ++i) EXPECT_EQ(client.await_end(2 * i + 1).status(), "0");
}

TEST(Gate, RefusesOneCallOrPassesOnWhatItAttached) {
  const TestPort port;
  const struct {
    std::optional<std::string> value;
    std::string status;
    Bytes reply;
  } cases[] = {{std::nullopt, "16 missing ucan-invocation-bin metadata", ""},
               {"!!!", "16 invalid ucan-invocation-bin encoding", ""},
               {"aGk=", "0", framed("hi")},
               {"aGk", "0", framed("hi")},
               {"aGk , !!!", "0", framed("hi")},
               {"", "0", framed("")}};
  RawHttp2 client(port.address());
  for (const auto& [value, status, reply] : cases) {
    HeaderMap headers = {{"other-bin", "!!!"}};
    if (value) headers["ucan-invocation-bin"] = *value;
    const RawHttp2::Stream call = client.call("Gated", framed("x"), headers);
    EXPECT_EQ(call.status(), status);
    EXPECT_EQ(call.body, reply);
  }
  EXPECT_EQ(port.metrics().total_requests, std::size(cases));
}

TEST(Gate, DecidesOffTheIoThreadBeforeMessagesAndRoutesAreLookedAt) {
  struct SlowGate final : Gate {
    bool guards(std::string_view path) const override { return path != test_path("Peer"); }
    Result<> admit(Call&) const override {
      go.wait();
      return fail(permission_denied("no"));
    }
    mutable std::latch go{1};
  };
  const auto gate = std::make_shared<SlowGate>();
  const TestPort port({.gate = gate});
  RawHttp2 client(port.address());
  const uint32_t unknown = client.open("Nothing");
  const uint32_t malformed = client.open("Echo");
  client.send_all(malformed, framed("x", 7));
  const uint32_t large = client.open("Echo");
  client.offer(large, framed(Bytes(1 << 20, 'x')));

  EXPECT_EQ(client.call("Peer", framed("")).status(), "0");
  EXPECT_TRUE(client.sync());
  EXPECT_EQ(client[large].window, 0);
  gate->go.count_down();
  for (const uint32_t call : {unknown, malformed, large}) {
    EXPECT_EQ(client.await_end(call).status(), "7 no");
  }
}

}  // namespace
}  // namespace kelbrant::edge
