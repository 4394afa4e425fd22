#include "edge/transport/tls.h"

#include <utility>
#include <vector>

#include <fmt/core.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include "edge/certificates.h"

namespace kelbrant::edge {
namespace {

// Our protocols, the better one first, each after its length.
constexpr unsigned char kProtocols[] = "\x02h2\x08http/1.1";
constexpr unsigned char kSessionContext[] = "kelbrant";

Error unusable(std::string_view what) {
  const char* reason = ERR_reason_error_string(ERR_peek_last_error());
  ERR_clear_error();
  return {Error::kInternal,
          fmt::format("tls: unusable {}: {}", what, reason != nullptr ? reason : "unknown reason")};
}

Owned<BIO, BIO_free> reader_of(std::string_view text) {
  return Owned<BIO, BIO_free>(BIO_new_mem_buf(text.data(), text.size()));
}

// Without this, OpenSSL would ask for the password of an encrypted key at the terminal.
int no_password(char*, int, int, void*) { return -1; }

kelbrant::Result<std::vector<Certificate>> usable_certificates(const std::string& pem,
                                                               std::string_view what) {
  std::vector<Certificate> certificates = read_certificates(pem);
  if (certificates.empty()) return fail(unusable(what));
  return certificates;
}

kelbrant::Result<> use_identity(SSL_CTX* context, const TlsConfig& config) {
  constexpr std::string_view kChain = "certificate chain";
  const auto chain = TRY(usable_certificates(config.cert_chain_pem, kChain));
  if (SSL_CTX_use_certificate(context, chain[0].get()) != 1) return fail(unusable(kChain));
  for (const Certificate& issuer : std::span(chain).subspan(1)) {
    if (SSL_CTX_add1_chain_cert(context, issuer.get()) != 1) return fail(unusable(kChain));
  }
  const Owned<EVP_PKEY, EVP_PKEY_free> key(
      PEM_read_bio_PrivateKey(reader_of(config.key_pem).get(), nullptr, no_password, nullptr));
  if (!key || X509_check_private_key(chain[0].get(), key.get()) != 1 ||
      SSL_CTX_use_PrivateKey(context, key.get()) != 1) {
    return fail(unusable("private key"));
  }
  return {};
}

kelbrant::Result<> demand_certificate(SSL_CTX* context, const std::string& ca_pem) {
  constexpr std::string_view kCa = "client CA";
  X509_STORE* const trusted = SSL_CTX_get_cert_store(context);
  const auto authorities = TRY(usable_certificates(ca_pem, kCa));
  for (const Certificate& ca : authorities) {
    if (X509_STORE_add_cert(trusted, ca.get()) != 1 ||
        SSL_CTX_add_client_CA(context, ca.get()) != 1) {
      return fail(unusable(kCa));
    }
  }
  // What the operator names is trusted, whether or not it is a root.
  X509_STORE_set_flags(trusted, X509_V_FLAG_PARTIAL_CHAIN);
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
  return {};
}

void ask_for_certificate(SSL_CTX* context) {
  STACK_OF(X509_NAME)* const names = sk_X509_NAME_new_null();
  sk_X509_NAME_push(names, X509_NAME_dup(X509_get_issuer_name(SSL_CTX_get0_certificate(context))));
  SSL_CTX_set_client_CA_list(context, names);
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
  SSL_CTX_set_cert_verify_callback(context, [](X509_STORE_CTX*, void*) { return 1; }, nullptr);
}

// Sessions are never resumed, since a resumed one lacks the client's certificate chain. Clients
// still get a session to save, but none is ever found again, so they fall back to a full handshake.
void forbid_resumption(SSL_CTX* context) {
  SSL_CTX_set_options(context, SSL_OP_NO_TICKET);
  SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_SERVER | SSL_SESS_CACHE_NO_INTERNAL);
}

int choose_protocol(SSL*, const unsigned char** chosen, unsigned char* chosen_size,
                    const unsigned char* offered, unsigned offered_size, void*) {
  const int outcome =
      SSL_select_next_proto(const_cast<unsigned char**>(chosen), chosen_size, kProtocols,
                            sizeof kProtocols - 1, offered, offered_size);
  return outcome == OPENSSL_NPN_NEGOTIATED ? SSL_TLSEXT_ERR_OK : SSL_TLSEXT_ERR_NOACK;
}

// What OpenSSL takes for the network: it reads from a view and appends to a string.
struct Wire {
  ByteView in;
  Bytes out;

  static Wire& of(BIO* bio) { return *static_cast<Wire*>(BIO_get_data(bio)); }

  static int read(BIO* bio, char* to, int size) {
    ByteView& in = of(bio).in;
    BIO_clear_retry_flags(bio);
    if (in.empty()) {
      BIO_set_retry_read(bio);
      return -1;
    }
    const size_t count = in.copy(to, size);
    in.remove_prefix(count);
    return count;
  }

  static int write(BIO* bio, const char* from, int size) {
    of(bio).out.append(from, size);
    return size;
  }

  static long control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH; }
};

class OpenSslStream final : public TlsStream {
 public:
  OpenSslStream(Owned<SSL, SSL_free> ssl, Owned<BIO, BIO_free> bio) : ssl_(std::move(ssl)) {
    BIO_set_data(bio.get(), &wire_);
    BIO_set_init(bio.get(), 1);
    BIO* const both_ways = bio.release();
    SSL_set_bio(ssl_.get(), both_ways, both_ways);
    SSL_set_accept_state(ssl_.get());
  }

  bool decrypt(ByteView records, std::span<char> buffer,
               FunctionRef<void(ByteView)> deliver) override {
    wire_.in = records;
    int error = SSL_ERROR_NONE;
    while (error == SSL_ERROR_NONE) {
      size_t filled = 0;
      ERR_clear_error();
      while (error == SSL_ERROR_NONE && filled < buffer.size()) {
        const int size = SSL_read(ssl_.get(), buffer.data() + filled, buffer.size() - filled);
        error = SSL_get_error(ssl_.get(), size);
        filled += std::max(size, 0);
      }
      if (filled > 0) deliver(ByteView(buffer.data(), filled));
    }
    wire_.in = {};
    failed_ = error != SSL_ERROR_WANT_READ && error != SSL_ERROR_ZERO_RETURN;
    // Only a peer that asks TLS for answers and never reads them can pile up so much.
    return error == SSL_ERROR_WANT_READ && wire_.out.size() < kMaxOwnOutput;
  }

  bool encrypt(ByteView plain, Bytes& records) override {
    return collect(records, [&] {
      return plain.empty() || (!failed_ && SSL_write(ssl_.get(), plain.data(), plain.size()) > 0);
    });
  }

  void say_goodbye(Bytes& records) override {
    collect(records, [&] {
      return !failed_ && SSL_is_init_finished(ssl_.get()) && SSL_shutdown(ssl_.get()) >= 0;
    });
  }

  Peer peer() const override {
    X509* const leaf = SSL_get0_peer_certificate(ssl_.get());
    if (leaf == nullptr) return {};
    // A handshake that demands a certificate ends only with one that was checked.
    Peer peer{.certificates = {der_of(leaf)},
              .verified = (SSL_get_verify_mode(ssl_.get()) & SSL_VERIFY_FAIL_IF_NO_PEER_CERT) != 0};
    const STACK_OF(X509)* const issuers = SSL_get_peer_cert_chain(ssl_.get());
    for (int i = 0; i < sk_X509_num(issuers); ++i) {
      peer.certificates.push_back(der_of(sk_X509_value(issuers, i)));
    }
    return peer;
  }

 private:
  static constexpr size_t kMaxOwnOutput = 1 << 20;

  // Has OpenSSL write straight into the caller's buffer, behind what it had written before.
  bool collect(Bytes& records, FunctionRef<bool()> write) {
    records.assign(wire_.out);
    wire_.out = std::move(records);
    const bool written = write();
    records = std::move(wire_.out);
    Bytes().swap(wire_.out);
    return written;
  }

  Wire wire_;
  const Owned<SSL, SSL_free> ssl_;
  bool failed_ = false;
};

class OpenSslContext final : public TlsContext {
 public:
  explicit OpenSslContext(Owned<SSL_CTX, SSL_CTX_free> context)
      : context_(std::move(context)), wire_method_(BIO_meth_new(BIO_TYPE_SOURCE_SINK, "wire")) {
    BIO_meth_set_read(wire_method_.get(), Wire::read);
    BIO_meth_set_write(wire_method_.get(), Wire::write);
    BIO_meth_set_ctrl(wire_method_.get(), Wire::control);
  }

  std::unique_ptr<TlsStream> accept() const override {
    Owned<SSL, SSL_free> ssl(SSL_new(context_.get()));
    Owned<BIO, BIO_free> bio(BIO_new(wire_method_.get()));
    if (!ssl || !bio) return nullptr;
    return std::make_unique<OpenSslStream>(std::move(ssl), std::move(bio));
  }

 private:
  const Owned<SSL_CTX, SSL_CTX_free> context_;
  const Owned<BIO_METHOD, BIO_meth_free> wire_method_;
};

}  // namespace

kelbrant::Result<std::unique_ptr<TlsContext>> TlsContext::create(const TlsConfig& config) {
  ERR_clear_error();
  Owned<SSL_CTX, SSL_CTX_free> owned(SSL_CTX_new(TLS_server_method()));
  SSL_CTX* const context = owned.get();
  if (context == nullptr) return fail(unusable("library"));
  SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
  SSL_CTX_set_cipher_list(context, "ECDHE+AESGCM:ECDHE+CHACHA20");  // those that HTTP/2 allows
  SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION);
  SSL_CTX_set_mode(context, SSL_MODE_NO_AUTO_CHAIN | SSL_MODE_RELEASE_BUFFERS);
  SSL_CTX_set_session_id_context(context, kSessionContext, sizeof kSessionContext - 1);
  SSL_CTX_set_alpn_select_cb(context, choose_protocol, nullptr);
  TRY(use_identity(context, config));
  if (config.client_ca_pem) {
    TRY(demand_certificate(context, *config.client_ca_pem));
  } else if (config.ask_client_cert) {
    ask_for_certificate(context);
  }
  if (config.client_ca_pem || config.ask_client_cert) forbid_resumption(context);
  return std::make_unique<OpenSslContext>(std::move(owned));
}

}  // namespace kelbrant::edge
