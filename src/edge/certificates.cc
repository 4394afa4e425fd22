#include "edge/certificates.h"

#include <algorithm>

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

namespace kelbrant::edge {
namespace {

using Text = Owned<BIO, BIO_free>;

// Without this, OpenSSL would ask for the password of an encrypted text at the terminal.
int no_password(char*, int, int, void*) { return -1; }

}  // namespace

void FreeCertificate::operator()(X509* certificate) const { X509_free(certificate); }

std::vector<Certificate> read_certificates(std::string_view pem) {
  ERR_clear_error();
  std::vector<Certificate> certificates;
  const Text text(BIO_new_mem_buf(pem.data(), pem.size()));
  while (X509* certificate = PEM_read_bio_X509(text.get(), nullptr, no_password, nullptr)) {
    certificates.emplace_back(certificate);
  }
  if (certificates.empty() || ERR_GET_REASON(ERR_peek_last_error()) != PEM_R_NO_START_LINE) {
    return {};
  }
  ERR_clear_error();
  return certificates;
}

Certificate parse_certificate(ByteView der) {
  const auto* from = reinterpret_cast<const unsigned char*>(der.data());
  Certificate certificate(d2i_X509(nullptr, &from, der.size()));
  if (!certificate) ERR_clear_error();
  return certificate;
}

bool is_for_host(X509* certificate, const std::string& host) {
  const int by_address = X509_check_ip_asc(certificate, host.c_str(), 0);
  if (by_address == 1) return true;
  ERR_clear_error();  // the host reads as no address
  return X509_check_host(certificate, host.data(), host.size(),
                         X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS, nullptr) == 1;
}

Bytes der_of(const X509* certificate) {
  Bytes der(std::max(i2d_X509(certificate, nullptr), 0), '\0');
  auto* to = reinterpret_cast<unsigned char*>(der.data());
  i2d_X509(certificate, &to);
  return der;
}

std::string pem_of(const X509* certificate) {
  const Text text(BIO_new(BIO_s_mem()));
  char* data = nullptr;
  if (!text || PEM_write_bio_X509(text.get(), certificate) != 1) return {};
  const size_t size = BIO_get_mem_data(text.get(), &data);
  return {data, size};
}

}  // namespace kelbrant::edge
