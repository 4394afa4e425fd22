// The stock grpc++ client, with bytes for messages. Only for programs that link grpc++.

#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include <grpcpp/grpcpp.h>
#include <grpcpp/impl/client_unary_call.h>
#include <grpcpp/support/sync_stream.h>

#include "edge/status.h"
#include "edge/testing/test_port.h"

namespace kelbrant::edge {

using StockChannel = std::shared_ptr<grpc::Channel>;

// A connection of its own, with no limit on replies.
inline StockChannel stock_channel(const std::string& address,
                                  const std::shared_ptr<grpc::ChannelCredentials>& credentials =
                                      grpc::InsecureChannelCredentials()) {
  grpc::ChannelArguments arguments;
  arguments.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
  arguments.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
  arguments.SetMaxReceiveMessageSize(-1);
  return grpc::CreateCustomChannel(address, credentials, arguments);
}

// One call. Use either `unary`, or `start` and what follows it.
class StockCall {
 public:
  StockCall(StockChannel channel, std::string_view method,
            std::chrono::milliseconds timeout = std::chrono::minutes(2))
      : channel_(std::move(channel)), path_(test_path(method)) {
    context.set_deadline(std::chrono::system_clock::now() + timeout);
  }

  Result<Bytes> unary(ByteView request) {
    grpc::ByteBuffer reply;
    TRY(outcome(grpc::internal::BlockingUnaryCall(channel_.get(),
                                                  Method(path_.c_str(), Method::NORMAL_RPC),
                                                  &context, pack(request), &reply)));
    return unpack(reply);
  }

  void start() {
    stream_.reset(
        grpc::internal::ClientReaderWriterFactory<grpc::ByteBuffer, grpc::ByteBuffer>::Create(
            channel_.get(), Method(path_.c_str(), Method::BIDI_STREAMING), &context));
  }

  bool write(ByteView message) { return stream_->Write(pack(message)); }
  void end_writes() { stream_->WritesDone(); }

  std::optional<Bytes> read() {
    grpc::ByteBuffer message;
    return stream_->Read(&message) ? std::optional(unpack(message)) : std::nullopt;
  }

  Result<> finish() {
    while (read()) {
    }
    return outcome(stream_->Finish());
  }

  grpc::ClientContext context;

 private:
  using Method = grpc::internal::RpcMethod;

  static grpc::ByteBuffer pack(ByteView bytes) {
    const grpc::Slice slice(bytes.data(), bytes.size());
    return {&slice, 1};
  }

  static Bytes unpack(const grpc::ByteBuffer& buffer) {
    grpc::Slice slice;
    return buffer.DumpToSingleSlice(&slice).ok() ? Bytes(slice.begin(), slice.end()) : Bytes();
  }

  static Result<> outcome(const grpc::Status& status) {
    if (status.ok()) return {};
    return fail(Status{static_cast<StatusCode>(status.error_code()), status.error_message(),
                       status.error_details()});
  }

  const StockChannel channel_;
  const std::string path_;
  std::unique_ptr<grpc::ClientReaderWriter<grpc::ByteBuffer, grpc::ByteBuffer>> stream_;
};

}  // namespace kelbrant::edge
