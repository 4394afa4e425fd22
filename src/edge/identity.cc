#include "edge/identity.h"

#include <algorithm>
#include <memory>

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "edge/certificates.h"

namespace kelbrant::edge {
namespace {

using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using Extension = Owned<X509_EXTENSION, X509_EXTENSION_free>;
using Names = Owned<GENERAL_NAMES, GENERAL_NAMES_free>;

// The certificates' validity, so long that no clock is outside it.
constexpr const char* kNotBefore = "19750101000000Z";
constexpr const char* kNotAfter = "40960101000000Z";
constexpr int kSerialBits = 127;

struct Subject {
  const std::string& name;
  const Key& key;
};

bool set_common_name(X509_NAME* name, const std::string& text) {
  return X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                                    reinterpret_cast<const unsigned char*>(text.data()),
                                    text.size(), -1, 0) == 1;
}

bool set_random_serial(X509* certificate) {
  const Owned<BIGNUM, BN_free> serial(BN_new());
  return serial && BN_rand(serial.get(), kSerialBits, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ANY) == 1 &&
         BN_to_ASN1_INTEGER(serial.get(), X509_get_serialNumber(certificate)) != nullptr;
}

// An IP address if it reads as one, else a DNS name.
bool add_name(GENERAL_NAMES* names, const std::string& text) {
  Owned<GENERAL_NAME, GENERAL_NAME_free> name(GENERAL_NAME_new());
  if (!name) return false;
  if (ASN1_OCTET_STRING* const address = a2i_IPADDRESS(text.c_str())) {
    GENERAL_NAME_set0_value(name.get(), GEN_IPADD, address);
  } else {
    ERR_clear_error();
    const bool is_ascii = std::ranges::all_of(text, [](char c) { return c > 0; });
    ASN1_IA5STRING* const dns = is_ascii ? ASN1_IA5STRING_new() : nullptr;
    if (dns == nullptr) return false;
    GENERAL_NAME_set0_value(name.get(), GEN_DNS, dns);
    if (ASN1_STRING_set(dns, text.data(), text.size()) != 1) return false;
  }
  if (sk_GENERAL_NAME_push(names, name.get()) == 0) return false;
  name.release();
  return true;
}

bool add_extension(X509* certificate, X509V3_CTX* context, int id, const char* value) {
  const Extension extension(X509V3_EXT_conf_nid(nullptr, context, id, value));
  return extension && X509_add_ext(certificate, extension.get(), -1) == 1;
}

// Null on failure. The issuer's certificate is null for one that signs itself. The names of a
// former certificate are kept.
Certificate issue(const Subject& subject, const Key& issuer_key, X509* issuer_certificate,
                  std::span<const std::string> sans, X509* former = nullptr) {
  Certificate owned(X509_new());
  X509* const certificate = owned.get();
  const bool is_ca = issuer_certificate == nullptr;
  if (!certificate || X509_set_version(certificate, X509_VERSION_3) != 1 ||
      !set_random_serial(certificate) ||
      ASN1_TIME_set_string_X509(X509_getm_notBefore(certificate), kNotBefore) != 1 ||
      ASN1_TIME_set_string_X509(X509_getm_notAfter(certificate), kNotAfter) != 1 ||
      !set_common_name(X509_get_subject_name(certificate), subject.name) ||
      X509_set_issuer_name(certificate,
                           X509_get_subject_name(is_ca ? certificate : issuer_certificate)) != 1 ||
      X509_set_pubkey(certificate, subject.key.get()) != 1) {
    return nullptr;
  }

  X509V3_CTX context;
  X509V3_set_ctx(&context, is_ca ? certificate : issuer_certificate, certificate, nullptr, nullptr,
                 0);
  if (!add_extension(certificate, &context, NID_subject_key_identifier, "hash") ||
      !add_extension(certificate, &context, NID_authority_key_identifier, "keyid") ||
      !add_extension(certificate, &context, NID_basic_constraints,
                     is_ca ? "critical,CA:TRUE" : "critical,CA:FALSE") ||
      !add_extension(certificate, &context, NID_key_usage,
                     is_ca ? "critical,keyCertSign,cRLSign" : "critical,digitalSignature")) {
    return nullptr;
  }
  if (!sans.empty()) {
    Names names;
    if (former != nullptr) {
      names.reset(static_cast<GENERAL_NAMES*>(
          X509_get_ext_d2i(former, NID_subject_alt_name, nullptr, nullptr)));
    }
    if (!names) names.reset(GENERAL_NAMES_new());
    for (const std::string& san : sans) {
      if (former != nullptr && is_for_host(former, san)) continue;
      if (!names || !add_name(names.get(), san)) return nullptr;
    }
    if (X509_add1_ext_i2d(certificate, NID_subject_alt_name, names.get(), 0, 0) != 1) {
      return nullptr;
    }
  }
  if (X509_sign(certificate, issuer_key.get(), EVP_sha256()) == 0) return nullptr;
  return owned;
}

std::string pem_of(const Key& key) {
  const Owned<BIO, BIO_free> text(BIO_new(BIO_s_mem()));
  char* data = nullptr;
  if (!text || PEM_write_bio_PKCS8PrivateKey(text.get(), key.get(), nullptr, nullptr, 0, nullptr,
                                             nullptr) != 1) {
    return {};
  }
  const size_t size = BIO_get_mem_data(text.get(), &data);
  return {data, size};
}

Key read_key(const std::string& pem) {
  const Owned<BIO, BIO_free> text(BIO_new_mem_buf(pem.data(), pem.size()));
  // With the empty password, OpenSSL does not ask for one at the terminal.
  return Key(PEM_read_bio_PrivateKey(text.get(), nullptr, nullptr, const_cast<char*>("")));
}

std::unexpected<std::string> last_failure() {
  const char* const reason = ERR_reason_error_string(ERR_peek_last_error());
  ERR_clear_error();
  return std::unexpected<std::string>(reason != nullptr ? reason : "a subject name is not valid");
}

}  // namespace

std::expected<MintedIdentity, std::string> mint_identity(const std::string& ca_name,
                                                         const std::string& node_name,
                                                         std::span<const std::string> sans) {
  ERR_clear_error();
  const Key ca_key(EVP_EC_gen("P-256"));
  const Key node_key(EVP_EC_gen("P-256"));
  if (!ca_key || !node_key) return last_failure();
  const Certificate ca_cert = issue({ca_name, ca_key}, ca_key, nullptr, {});
  if (!ca_cert) return last_failure();
  const Certificate node_cert = issue({node_name, node_key}, ca_key, ca_cert.get(), sans);
  if (!node_cert) return last_failure();
  MintedIdentity minted{pem_of(ca_cert.get()), pem_of(ca_key), pem_of(node_cert.get()),
                        pem_of(node_key)};
  if (minted.ca_cert_pem.empty() || minted.ca_key_pem.empty() || minted.node_cert_pem.empty() ||
      minted.node_key_pem.empty()) {
    return last_failure();
  }
  return minted;
}

std::expected<std::string, std::string> reissue_certificate(const MintedIdentity& identity,
                                                            const std::string& node_name,
                                                            std::span<const std::string> sans) {
  const auto ca_certs = read_certificates(identity.ca_cert_pem);
  const auto former = read_certificates(identity.node_cert_pem);
  const Key ca_key = read_key(identity.ca_key_pem);
  const Key node_key = read_key(identity.node_key_pem);
  if (ca_certs.empty() || former.empty() || !ca_key || !node_key ||
      X509_check_private_key(ca_certs[0].get(), ca_key.get()) != 1 ||
      X509_verify(former[0].get(), ca_key.get()) != 1) {
    return last_failure();
  }
  const Certificate issued =
      issue({node_name, node_key}, ca_key, ca_certs[0].get(), sans, former[0].get());
  if (!issued) return last_failure();
  return pem_of(issued.get());
}

}  // namespace kelbrant::edge
