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

// All that a PEM text holds. Empty if that is none, or if one of them is malformed: the calling
// thread's queue of OpenSSL errors then has the reason.
std::vector<Certificate> read_certificates(std::string_view pem);

// Null if the bytes are no certificate.
Certificate parse_certificate(ByteView der);

// Whether it is for this address or DNS name, as whoever dials the host would judge.
bool is_for_host(X509* certificate, const std::string& host);

Bytes der_of(const X509* certificate);
std::string pem_of(const X509* certificate);

}  // namespace kelbrant::edge
