#include "edge/testing/certificates.h"

#include <memory>

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "base/function_ref.h"

namespace kelbrant::edge {
namespace {

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;

std::string pem_of(FunctionRef<int(BIO*)> write) {
  const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new(BIO_s_mem()), BIO_free);
  write(text.get());
  char* data = nullptr;
  const size_t size = BIO_get_mem_data(text.get(), &data);
  return {data, size};
}

void set_common_name(X509_NAME* name, const std::string& text) {
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>(text.c_str()), -1, -1, 0);
}

std::string issue(const std::string& subject, const Key& key, const std::string& issuer,
                  const Key& issuer_key, int extension_id, const char* extension_value) {
  const std::unique_ptr<X509, decltype(&X509_free)> owned(X509_new(), X509_free);
  X509* const certificate = owned.get();
  X509_set_version(certificate, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), extension_id);
  X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 24 * 3600);
  set_common_name(X509_get_subject_name(certificate), subject);
  set_common_name(X509_get_issuer_name(certificate), issuer);
  X509_set_pubkey(certificate, key.get());
  X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, extension_id, extension_value);
  X509_add_ext(certificate, extension, -1);
  X509_EXTENSION_free(extension);
  X509_sign(certificate, issuer_key.get(), EVP_sha256());
  return pem_of([&](BIO* out) { return PEM_write_bio_X509(out, certificate); });
}

}  // namespace

TestIdentity TestIdentity::mint(const std::string& ca_name) {
  const Key ca_key(EVP_EC_gen("P-256"), EVP_PKEY_free);
  const Key key(EVP_EC_gen("P-256"), EVP_PKEY_free);
  return {.ca_pem = issue(ca_name, ca_key, ca_name, ca_key, NID_basic_constraints, "CA:TRUE"),
          .cert_pem = issue("node", key, ca_name, ca_key, NID_subject_alt_name, "IP:127.0.0.1"),
          .key_pem = pem_of([&](BIO* out) {
            return PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
          })};
}

}  // namespace kelbrant::edge
