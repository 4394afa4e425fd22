// X.509 certificates as OpenSSL holds them, for all who read, check or write some.

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <openssl/types.h>

#include "base/bytes.h"

namespace kelbrant::edge {

// An object of OpenSSL and the function that frees it.
template <auto kFree>
struct Free {
  void operator()(auto* object) const { kFree(object); }
};
template <typename T, auto kFree>
using Owned = std::unique_ptr<T, Free<kFree>>;

struct FreeCertificate {
  void operator()(X509* certificate) const;
};
using Certificate = std::unique_ptr<X509, FreeCertificate>;

// All certificates of a PEM text. Empty if it has none or a malformed one: the reason is then in
// the calling thread's queue of OpenSSL errors.
std::vector<Certificate> read_certificates(std::string_view pem);

// Null if the bytes are no certificate.
Certificate parse_certificate(ByteView der);

// Whether the certificate is valid for this IP address or DNS name, by the rules of TLS clients.
bool is_for_host(X509* certificate, const std::string& host);

Bytes der_of(const X509* certificate);
std::string pem_of(const X509* certificate);

}  // namespace kelbrant::edge
