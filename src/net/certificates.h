#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// The certificates that identify the members of a fleet. A fingerprint is the SHA-256 of a
// certificate's DER bytes: 32 pairs of upper-case hexadecimal digits joined by ":".
namespace qv::net {

struct CertFiles {
    std::string cert_pem;
    std::string key_pem;  // PKCS #8
    std::string fingerprint;
};

// Creates a P-256 key and a client certificate for it that is valid for 730 days from now, and a
// day earlier in case this clock is ahead. The CA's key must be an unencrypted PKCS #8 key that
// belongs to the CA certificate. Throws Error.
CertFiles generate_client_cert(std::string_view ca_cert_pem, std::string_view ca_key_pem,
                               std::string_view common_name);

// The fingerprint of the first certificate in a PEM file. Throws Error.
std::string cert_fingerprint(const std::filesystem::path& pem_file);

}  // namespace qv::net
