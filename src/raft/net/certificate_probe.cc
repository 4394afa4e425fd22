#include "raft/net/certificate_probe.h"

#include <algorithm>
#include <memory>
#include <string>

#include <fmt/core.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>

#include "edge/listener.h"

namespace kelbrant::raft {
namespace {

using std::chrono::steady_clock;
using namespace std::chrono_literals;

std::string last_failure() {
  const char* const reason = ERR_reason_error_string(ERR_peek_last_error());
  ERR_clear_error();
  return reason != nullptr ? reason : "the connection was closed";
}

// Until the connection can go on, or for a moment.
void wait_for(BIO* connection) {
  pollfd socket{.fd = static_cast<int>(BIO_get_fd(connection, nullptr)),
                .events = static_cast<short>(BIO_should_read(connection) ? POLLIN : POLLOUT)};
  ::poll(&socket, 1, 50);
}

}  // namespace

Outcome<std::vector<edge::Certificate>> fetch_presented_chain(const HostPort& peer,
                                                              std::chrono::milliseconds timeout,
                                                              const std::stop_token& stop) {
  const auto deadline = steady_clock::now() + timeout;
  const auto failure = [&](std::string_view reason) {
    return fail(Failure{
        fmt::format("tls: fetching the certificate presented by {}: {}", peer.label(), reason)});
  };
  ERR_clear_error();
  const edge::Owned<SSL_CTX, SSL_CTX_free> context(SSL_CTX_new(TLS_client_method()));
  if (!context) return failure(last_failure());
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_NONE, nullptr);
  const edge::Owned<BIO, BIO_free_all> connection(BIO_new_ssl_connect(context.get()));
  if (!connection) return failure(last_failure());
  BIO_set_conn_hostname(connection.get(), peer.target().c_str());
  BIO_set_nbio(connection.get(), 1);
  SSL* ssl = nullptr;
  BIO_get_ssl(connection.get(), &ssl);
  if (!edge::is_socket_address(peer.target())) SSL_set_tlsext_host_name(ssl, peer.host.c_str());

  while (BIO_do_handshake(connection.get()) <= 0) {
    if (!BIO_should_retry(connection.get())) return failure(last_failure());
    if (stop.stop_requested()) return failure("the node is stopping");
    if (steady_clock::now() >= deadline) return failure("it does not answer");
    wait_for(connection.get());
  }

  std::vector<edge::Certificate> chain;
  const STACK_OF(X509)* const presented = SSL_get_peer_cert_chain(ssl);
  for (int i = 0; i < sk_X509_num(presented); ++i) {
    X509* const certificate = sk_X509_value(presented, i);
    X509_up_ref(certificate);
    chain.emplace_back(certificate);
  }
  if (chain.empty()) return failure("peer presented an empty certificate chain");
  return chain;
}

}  // namespace kelbrant::raft
