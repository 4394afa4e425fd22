#include "edge/testing/port_test_service.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <utility>

#include <fmt/core.h>

#include "base/env.h"
#include "edge/streams.h"
#include "wire/pb/effects.h"
#include "wire/pb/memory.h"

namespace kelbrant::edge {
namespace {

constexpr std::string_view kInvocationKey = "ucan-invocation-bin";
constexpr uint32_t kMaxRepeatedSize = 256 << 20;

struct Invocation {
  Bytes bytes;
};

class SampleGate final : public Gate {
 public:
  bool guards(std::string_view path) const override {
    return path == "/kelbrant.v1.PortTest/Gated";
  }

  Result<> admit(Call& call) const override {
    Result<std::optional<Bytes>> value = call.metadata().binary(kInvocationKey);
    if (!value) return fail(unauthenticated(value.error().text));
    if (!*value) return fail(unauthenticated(fmt::format("missing {} metadata", kInvocationKey)));
    call.attach(Invocation{std::move(**value)});
    return {};
  }
};

// Removes a number and the blank after it.
Result<uint32_t> take_number(std::string_view& text, uint32_t max = UINT32_MAX) {
  const std::string_view word = text.substr(0, text.find(' '));
  text.remove_prefix(std::min(word.size() + 1, text.size()));
  const std::optional<uint32_t> number = parse_decimal<uint32_t>(word);
  if (number && *number <= max) return *number;
  return fail(invalid_argument(fmt::format("expected a number up to {}", max)));
}

Result<> echo(RawCall& call) {
  while (std::optional<Bytes> message = TRY(call.read())) TRY(call.write(std::move(*message)));
  return {};
}

Result<> count(RawCall& call) {
  uint64_t size = 0;
  while (const std::optional<Bytes> message = TRY(call.read())) size += message->size();
  return call.write(std::to_string(size));
}

Result<> repeat(RawCall& call) {
  const Bytes request = *TRY(call.read());
  std::string_view words = request;
  const uint32_t times = TRY(take_number(words));
  const uint32_t size = TRY(take_number(words, kMaxRepeatedSize));
  const std::chrono::milliseconds pause(TRY(take_number(words)));
  call.send_headers();
  for (uint32_t i = 0; i < times; ++i) {
    if (i > 0 && pause.count() > 0) call.sleep_for(pause);
    TRY(call.write(Bytes(size, 'z')));
  }
  return {};
}

Result<> wait(RawCall& call) {
  call.sleep_for(std::chrono::nanoseconds::max());
  return {};
}

Result<> fail_as_told(RawCall& call) {
  const Bytes request = *TRY(call.read());
  std::string_view words = request;
  const uint32_t code = TRY(take_number(words, std::to_underlying(StatusCode::kUnauthenticated)));
  if (code == 0) return call.write({});
  return fail(Status{static_cast<StatusCode>(code), std::string(words)});
}

Result<> busy(RawCall&) { return fail(resource_exhausted_status(250)); }

Result<> gated(RawCall& call) {
  while (TRY(call.read())) {
  }
  return call.write(call.attachment<Invocation>()->bytes);
}

template <wire::Message M>
Result<> decode(RawCall& call) {
  Reader<M> requests(call);
  const std::optional<M> request = TRY(requests.next());
  return call.write(std::to_string(wire::encoded_size(*request)));
}

Result<> peer(RawCall& call) {
  return call.write(fmt::format("{} {}", call.peer().certificates.size(),
                                call.peer().verified ? "verified" : "unverified"));
}

Bytes stats(int open, const RpcMetrics& metrics) {
  Bytes text = fmt::format("open {}", open);
  for (const MethodStat& row : metrics.snapshot().methods) {
    text += fmt::format("\n{} {}", row.method, row.count);
  }
  return text;
}

}  // namespace

void add_port_test_service(Routes& routes, ServerOptions& options) {
  options.gate = std::make_shared<SampleGate>();
  options.metrics = std::make_shared<RpcMetrics>();
  const auto open = std::make_shared<std::atomic<int>>(0);
  const auto add = [&](std::string_view name, CallKind kind, MethodOptions method, auto handler) {
    routes.add_raw(fmt::format("/kelbrant.v1.{}", name), kind, method, [=](RawCall& call) {
      ++*open;
      Result<> outcome = handler(call);
      --*open;
      return outcome;
    });
  };

  using enum CallKind;
  const MethodOptions quick{.may_block = false};
  add("PortTest/Echo", kUnary, quick, echo);
  add("PortTest/EchoPooled", kUnary, {}, echo);
  add("PortTest/Chat", kBothStream, {}, echo);
  add("PortTest/Count", kClientStream, {}, count);
  add("PortTest/Upload", kClientStream, {.may_pause = false}, count);
  add("PortTest/Repeat", kServerStream, {}, repeat);
  add("PortTest/Download", kServerStream, {.may_pause = false}, repeat);
  add("PortTest/Wait", kClientStream, {}, wait);
  add("PortTest/Fail", kUnary, quick, fail_as_told);
  add("PortTest/Busy", kUnary, quick, busy);
  add("PortTest/Gated", kClientStream, {}, gated);
  add("PortTest/Decode", kUnary, {}, decode<pb::AddEpisodeRequest>);
  add("PortTest/Peer", kUnary, quick, peer);
  add("PortTest/Stats", kUnary, quick, [open, metrics = options.metrics](RawCall& call) {
    return call.write(stats(*open - 1, *metrics));
  });

  const MethodOptions large{.max_request_bytes = 16 << 20, .max_reply_bytes = 9'437'248};
  add("LargeTest/Echo", kUnary, large, echo);
  add("LargeTest/Count", kClientStream, large, count);
  add("LargeTest/Decode", kUnary, large, decode<pb::EffectsBatch>);
}

}  // namespace kelbrant::edge
