// A server with the methods of "edge/testing/port_test_service.h", for tests and benchmarks. It
// prints the address that it has bound, and serves until SIGINT or SIGTERM.

#include <csignal>
#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include <fmt/core.h>

#include "base/files/file.h"
#include "base/log.h"
#include "edge/reflection.h"
#include "edge/server.h"
#include "edge/testing/port_test_service.h"

namespace kelbrant {
namespace {

constexpr std::string_view kUsage =
    "usage: port_echo ADDRESS [--cert F --key F [--client-ca F | --ask-client-cert]] [--schema F]";
constexpr uint64_t kMaxFileSize = 64 << 20;

// The command line, with the contents of the files in place of their names.
struct Arguments {
  std::string address;
  std::optional<edge::TlsConfig> tls;
  std::optional<Bytes> schema;
};

Result<Arguments, std::string> parse(std::span<char*> words) {
  if (words.empty() || words[0][0] == '-') return fail(std::string(kUsage));
  std::optional<Bytes> cert, key, client_ca, schema;
  bool ask = false;
  for (size_t i = 1; i < words.size(); ++i) {
    const std::string_view flag = words[i];
    if (flag == "--ask-client-cert") {
      ask = true;
      continue;
    }
    auto* const content = flag == "--cert"        ? &cert
                          : flag == "--key"       ? &key
                          : flag == "--client-ca" ? &client_ca
                          : flag == "--schema"    ? &schema
                                                  : nullptr;
    if (content == nullptr || ++i == words.size()) return fail(std::string(kUsage));
    IoResult<Bytes> file = FileSystem::real().read_file(words[i], kMaxFileSize);
    if (!file) return fail(fmt::format("{}: {}", words[i], file.error().message()));
    *content = std::move(*file);
  }
  if (cert && key && !(client_ca && ask)) {
    return Arguments{words[0], edge::TlsConfig{*cert, *key, client_ca, ask}, schema};
  }
  if (cert || key || client_ca || ask) return fail(std::string(kUsage));
  return Arguments{words[0], std::nullopt, schema};
}

Result<void, std::string> serve(const Arguments& arguments) {
  // Blocks the signals before any thread starts, so that only the wait below gets them.
  sigset_t stop;
  sigemptyset(&stop);
  sigaddset(&stop, SIGINT);
  sigaddset(&stop, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &stop, nullptr);

  auto listener = edge::Listener::bind(arguments.address);
  if (!listener) return fail(listener.error().message());
  const std::string address = listener->address();

  edge::Routes routes;
  edge::ServerOptions options{.tls = arguments.tls, .memory = std::make_shared<Ledger>(512 << 20)};
  edge::add_port_test_service(routes, options);
  if (!arguments.schema) {
    edge::add_reflection(routes);
  } else if (const auto added = edge::add_reflection(routes, *arguments.schema); !added) {
    return fail(added.error().message());
  }
  const auto server = edge::Server::start(std::move(*listener), std::move(routes), options);
  if (!server) return fail(server.error().message());

  fmt::print("listening on {}\n", address);
  std::fflush(stdout);
  int signal = 0;
  sigwait(&stop, &signal);
  return {};
}

}  // namespace
}  // namespace kelbrant

int main(int argc, char** argv) {
  const auto arguments = kelbrant::parse(std::span(argv, argc).subspan(1));
  const auto served = arguments ? kelbrant::serve(*arguments) : kelbrant::fail(arguments.error());
  if (served) return 0;
  kelbrant::write_log_line(served.error());
  return arguments ? 1 : 2;
}
