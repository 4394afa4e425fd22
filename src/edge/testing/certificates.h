// TLS material for tests.

#pragma once

#include <string>

namespace kelbrant::edge {

// A new CA, and a certificate for 127.0.0.1 that it has issued.
struct TestIdentity {
  static TestIdentity mint(const std::string& ca_name);

  std::string chain_pem() const { return cert_pem + ca_pem; }

  std::string ca_pem;
  std::string cert_pem;
  std::string key_pem;
};

}  // namespace kelbrant::edge
