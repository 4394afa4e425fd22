// The baseline for port_echo: an echo on the stock gRPC server, with its asynchronous API and four
// completion queues. It runs until it is killed.
//
//   stock_echo ADDRESS [CERT_FILE KEY_FILE]

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include <fmt/core.h>
#include <grpcpp/grpcpp.h>
#include <grpcpp/impl/service_type.h>
#include <grpcpp/support/async_unary_call.h>

#include "base/files/file.h"
#include "base/threads/thread.h"

namespace kelbrant {
namespace {

constexpr int kQueues = 4;
constexpr int kAwaitedCallsPerQueue = 128;

// Unary methods that take and give raw bytes, as the generated code would declare them.
class EchoService final : public grpc::Service {
 public:
  EchoService() {
    for (const char* path : {"/kelbrant.v1.PortTest/Echo", "/kelbrant.v1.PortTest/EchoPooled"}) {
      AddMethod(new grpc::internal::RpcServiceMethod(path, grpc::internal::RpcMethod::NORMAL_RPC,
                                                     nullptr));
    }
    for (int method = 0; method < kMethods; ++method) MarkMethodAsync(method);
  }

  using grpc::Service::RequestAsyncUnary;
  static constexpr int kMethods = 2;
};

// Waits for one call and answers it. It owns itself, and is the tag of its own events.
class EchoCall {
 public:
  EchoCall(EchoService& service, int method, grpc::ServerCompletionQueue& queue)
      : service_(service), method_(method), queue_(queue) {
    service.RequestAsyncUnary(method, &context_, &message_, &writer_, &queue, &queue, this);
  }

  void proceed(bool ok) {
    if (!ok || answered_) return delete this;
    new EchoCall(service_, method_, queue_);
    answered_ = true;
    writer_.Finish(message_, grpc::Status::OK, this);
  }

 private:
  EchoService& service_;
  const int method_;
  grpc::ServerCompletionQueue& queue_;
  grpc::ServerContext context_;
  grpc::ByteBuffer message_;
  grpc::ServerAsyncResponseWriter<grpc::ByteBuffer> writer_{&context_};
  bool answered_ = false;
};

void serve(EchoService& service, grpc::ServerCompletionQueue& queue) {
  for (int i = 0; i < kAwaitedCallsPerQueue * EchoService::kMethods; ++i) {
    new EchoCall(service, i % EchoService::kMethods, queue);
  }
  void* tag = nullptr;
  bool ok = false;
  while (queue.Next(&tag, &ok)) static_cast<EchoCall*>(tag)->proceed(ok);
}

Bytes read_pem(const char* path) {
  IoResult<Bytes> content = FileSystem::real().read_file(path, 1 << 20);
  if (!content) fatal(content.error().message());
  return *content;
}

}  // namespace
}  // namespace kelbrant

int main(int argc, char** argv) {
  using namespace kelbrant;
  INVARIANT(argc == 2 || argc == 4, "usage: stock_echo ADDRESS [CERT_FILE KEY_FILE]");
  auto credentials = grpc::InsecureServerCredentials();
  if (argc == 4) {
    grpc::SslServerCredentialsOptions tls;
    tls.pem_key_cert_pairs.push_back({read_pem(argv[3]), read_pem(argv[2])});
    credentials = grpc::SslServerCredentials(tls);
  }

  const std::string address = argv[1];
  int port = 0;
  EchoService service;
  grpc::ServerBuilder builder;
  builder.AddListeningPort(address, credentials, &port).RegisterService(&service);
  std::vector<std::unique_ptr<grpc::ServerCompletionQueue>> queues;
  for (int i = 0; i < kQueues; ++i) queues.push_back(builder.AddCompletionQueue());
  const std::unique_ptr<grpc::Server> server = builder.BuildAndStart();
  INVARIANT(server != nullptr, "the address is free");

  std::vector<Thread> threads;
  for (const auto& queue : queues) threads.emplace_back("echo", [&] { serve(service, *queue); });
  fmt::print("listening on {}:{}\n", address.substr(0, address.rfind(':')), port);
  std::fflush(stdout);
  for (Thread& thread : threads) thread.join();
}
