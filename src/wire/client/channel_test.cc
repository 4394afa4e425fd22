#include "wire/client/channel.h"

#include <atomic>
#include <future>
#include <map>
#include <set>

#include <grpcpp/grpcpp.h>
#include <grpcpp/support/method_handler.h>

#include "base/testing/test.h"
#include "base/threads/mutex.h"
#include "wire/pb/memory.h"
#include "wire/pb/query.h"
#include "wire/pb/raft.h"

namespace kelbrant::wire {
namespace {

using namespace std::chrono_literals;

// One call as a stock server sees it: bytes in, bytes out.
struct Exchange {
  grpc::ServerContext& context;
  grpc::ServerReaderWriter<grpc::ByteBuffer, grpc::ByteBuffer>& stream;

  std::optional<Bytes> read() {
    grpc::ByteBuffer buffer;
    grpc::Slice slice;
    if (!stream.Read(&buffer) || !buffer.DumpToSingleSlice(&slice).ok()) return std::nullopt;
    return Bytes(slice.begin(), slice.end());
  }
  bool write(const Bytes& bytes) {
    const grpc::Slice slice(bytes);
    return stream.Write(grpc::ByteBuffer(&slice, 1));
  }
};

// Serves one method of each streaming kind, all with the same handler.
class Server : grpc::Service {
 public:
  using Handler = std::function<grpc::Status(Exchange)>;

  explicit Server(Handler handler) {
    using grpc::ByteBuffer;
    for (const char* path :
         {"/kelbrant.v1.QueryService/Generate", "/kelbrant.v1.RaftService/FetchSnapshot",
          "/kelbrant.v1.MemoryService/AddDocument"}) {
      AddMethod(new grpc::internal::RpcServiceMethod(
          path, grpc::internal::RpcMethod::BIDI_STREAMING,
          new grpc::internal::BidiStreamingHandler<Server, ByteBuffer, ByteBuffer>(
              [handler](Server*, auto* context, auto* stream) {
                return handler({*context, *stream});
              },
              this)));
    }
    server_ = grpc::ServerBuilder()
                  .AddListeningPort("127.0.0.1:0", grpc::InsecureServerCredentials(), &port_)
                  .RegisterService(this)
                  .BuildAndStart();
  }

  Channel channel(const ChannelOptions& options = {}) const {
    return Channel("127.0.0.1:" + std::to_string(port_), options);
  }

 private:
  int port_ = 0;
  std::unique_ptr<grpc::Server> server_;
};

Server::Handler replying(Bytes reply) {
  return [reply](Exchange call) {
    while (call.read()) {
    }
    call.write(reply);
    return grpc::Status::OK;
  };
}

CallResult<pb::GenerateResponse> generate_async(const Channel& channel,
                                                const pb::GenerateRequest& request,
                                                const CallOptions& options = {}) {
  std::promise<CallResult<pb::GenerateResponse>> promise;
  auto reply = promise.get_future();
  channel.call_async(pb::QueryService::kGenerate, request, options,
                     [promise = std::move(promise)](auto result) mutable {
                       promise.set_value(std::move(result));
                     });
  return reply.get();
}

template <typename T>
Status status_of(const CallResult<T>& result) {
  return result ? Status{} : result.error();
}

// How a blocking, an asynchronous, a reading and a writing call end.
std::vector<Status> outcomes(const Channel& channel, const CallOptions& options = {}) {
  return {status_of(channel.call(pb::QueryService::kGenerate, {}, options)),
          status_of(generate_async(channel, {}, options)),
          status_of(channel.read(pb::RaftService::kFetchSnapshot, {}, options).next()),
          status_of(channel.write(pb::MemoryService::kAddDocument, options).finish())};
}

auto all_end_with(StatusCode code) { return testing::Each(testing::Field(&Status::code, code)); }

TEST(Channel, UnaryCallsCarryRecordsAndMetadata) {
  const Server server([](Exchange call) {
    const auto request = must(decode<pb::GenerateRequest>(call.read().value()));
    const auto token = call.context.client_metadata().find("token-bin")->second;
    call.write(encode(pb::GenerateResponse{request.user + Bytes(token.begin(), token.end())}));
    return grpc::Status::OK;
  });
  const pb::GenerateRequest request{.user = std::string(300'000, 'x')};  // many slices
  const CallOptions options{.timeout = std::chrono::milliseconds::max(),
                            .metadata = {{"token-bin", "\x01é"}}};
  const pb::GenerateResponse expected{request.user + "\x01é"};
  EXPECT_TRUE(must(server.channel().call(pb::QueryService::kGenerate, request, options)) ==
              expected);
  EXPECT_TRUE(must(generate_async(server.channel(), request, options)) == expected);
}

TEST(Channel, AStreamOfRepliesEndsWithItsStatus) {
  const Server server([](Exchange call) {
    const auto request = must(decode<pb::FetchSnapshotRequest>(call.read().value()));
    call.write(encode(pb::RaftSnapshotChunk{request.snapshot_id}));
    call.write("");
    return request.shard_id == 0 ? grpc::Status::OK : grpc::Status(grpc::NOT_FOUND, "reclaimed");
  });
  for (const uint32_t shard : {0, 1}) {
    auto chunks = server.channel().read(pb::RaftService::kFetchSnapshot, {"7-12-3", shard});
    EXPECT_EQ(must(chunks.next()), pb::RaftSnapshotChunk{"7-12-3"});
    EXPECT_EQ(must(chunks.next()), pb::RaftSnapshotChunk{});
    for (int again = 0; again < 2; ++again) {
      if (shard == 0) {
        EXPECT_EQ(must(chunks.next()), std::nullopt);
      } else {
        EXPECT_EQ(error_text(chunks.next()), "NOT_FOUND: reclaimed");
      }
    }
  }
}

TEST(Channel, AStreamOfRequestsGetsOneReply) {
  const Server server([](Exchange call) {
    pb::AddDocumentResponse reply;
    while (const auto bytes = call.read()) {
      reply.content_id += *must(decode<pb::AddDocumentChunk>(*bytes)).chunk.data();
    }
    call.write(encode(reply));
    return grpc::Status::OK;
  });
  auto upload = server.channel().write(pb::MemoryService::kAddDocument);
  for (const char* piece : {"ab", "", "c"})
    EXPECT_TRUE(upload.send(pb::AddDocumentChunk::data(piece)));
  EXPECT_EQ(must(upload.finish()).content_id, "abc");
}

TEST(Channel, ARefusalBringsItsRawDetails) {
  const Server server([](Exchange) {
    return grpc::Status(grpc::FAILED_PRECONDITION, "routing epoch stale", hex_bytes("12 00"));
  });
  for (const Status& status : outcomes(server.channel())) {
    EXPECT_EQ(status.message(), "FAILED_PRECONDITION: routing epoch stale");
    EXPECT_EQ(must(decode<pb::RoutingError>(status.details)),
              pb::RoutingError::routing_stale({.current_epoch = 0}));
  }
}

TEST(Channel, AReplyThatDoesNotDecodeIsInternal) {
  const Server server(replying(hex_bytes("00")));
  EXPECT_THAT(outcomes(server.channel()),
              testing::Each(Status{StatusCode::kInternal,
                                   "failed to decode Protobuf message: invalid tag value: 0"}));
}

TEST(Channel, SuccessWithoutAReplyIsNoSuccess) {
  const Server server([](Exchange) { return grpc::Status::OK; });
  const std::vector<Status> ended = outcomes(server.channel());
  for (const int call : {0, 1, 3}) EXPECT_NE(ended[call].code, StatusCode::kOk) << call;
}

TEST(Channel, TheLargestReplyIsAnOption) {
  const Server server(replying(encode(pb::GenerateResponse{std::string(5 << 20, 'x')})));
  EXPECT_THAT(outcomes(server.channel()), all_end_with(StatusCode::kResourceExhausted));
  EXPECT_THAT(outcomes(server.channel({.max_reply_bytes = SIZE_MAX})),
              all_end_with(StatusCode::kOk));
}

TEST(Channel, ACallThatIsNotAnsweredCanBeEnded) {
  std::atomic<int> running = 0;
  const Server server([&](Exchange call) {
    ++running;
    EXPECT_TRUE(eventually([&] { return call.context.IsCancelled(); }));
    --running;
    return grpc::Status::OK;
  });
  const Channel channel = server.channel();
  const auto running_are = [&](int count) { return eventually([&] { return running == count; }); };
  {
    const auto replies = channel.read(pb::RaftService::kFetchSnapshot, {});
    const auto requests = channel.write(pb::MemoryService::kAddDocument);
    ASSERT_TRUE(running_are(2));
  }
  ASSERT_TRUE(running_are(0)) << "dropping a stream cancels its call";

  std::stop_source stop;
  auto stopped = std::async([&] { return outcomes(channel, {.stop = stop.get_token()}); });
  ASSERT_TRUE(running_are(1));
  stop.request_stop();
  EXPECT_THAT(stopped.get(), all_end_with(StatusCode::kCancelled));

  EXPECT_THAT(outcomes(channel, {.timeout = 20ms}), all_end_with(StatusCode::kDeadlineExceeded));
}

TEST(Channel, ManyCallsGetFurtherConnections) {
  Mutex mutex;
  std::map<std::string, int> calls;  // by the connection
  const Server server([&](Exchange call) {
    {
      const MutexLock lock(mutex);
      ++calls[call.context.peer()];
    }
    EXPECT_TRUE(eventually([&] { return call.context.IsCancelled(); }));
    return grpc::Status::OK;
  });
  const Channel channel = server.channel({.calls_per_connection = 2});
  std::vector<ReplyStream<pb::RaftSnapshotChunk>> open;
  for (int i = 0; i < 5; ++i) open.push_back(channel.read(pb::RaftService::kFetchSnapshot, {}));
  const auto numbers = [&] {
    const MutexLock lock(mutex);
    std::multiset<int> each;
    for (const auto& [connection, count] : calls) each.insert(count);
    return each;
  };
  EXPECT_TRUE(eventually([&] { return numbers() == std::multiset{1, 2, 2}; }));
  open.clear();
}

TEST(Channel, WhatCannotBeSentFailsTheCall) {
  std::optional<Server> server(replying(""));
  const Channel channel = server->channel();
  for (const auto& [name, value] : {std::pair{"Upper", "x"}, {"", "x"}, {"name", "a\r\nb"}}) {
    EXPECT_THAT(outcomes(channel, {.metadata = {{name, value}}}),
                all_end_with(StatusCode::kInvalidArgument));
  }
  EXPECT_THAT(outcomes(server->channel({.tls = ClientTls{.trusted_roots = "no PEM"}})),
              testing::Each(testing::Ne(Status{})));
  server.reset();
  EXPECT_THAT(outcomes(channel), all_end_with(StatusCode::kUnavailable));
}

}  // namespace
}  // namespace kelbrant::wire
