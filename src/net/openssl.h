#pragma once

#include <openssl/evp.h>
#include <openssl/x509.h>

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "net/tls.h"

// OpenSSL helpers for the sources of this module.
namespace qv::net::openssl {

using Certificate = std::unique_ptr<X509, Deleter<X509_free>>;
using Key = std::unique_ptr<EVP_PKEY, Deleter<EVP_PKEY_free>>;
using Bio = std::unique_ptr<BIO, Deleter<BIO_vfree>>;

// Throws Error with OpenSSL's latest error unless `success` is true.
void check(bool success);

// A read-only stream over the text, which must outlive it.
Bio reader(std::string_view text);

// A password callback that supplies none, so that OpenSSL never prompts on the terminal.
int no_password(char* buffer, int size, int writing, void* context);

// As read_file(), but the Error names the file.
std::string read_pem_file(const std::filesystem::path& path);

// The certificates of a PEM text, at least one. `source` names the text in the Error.
std::vector<Certificate> parse_certificates(std::string_view pem, std::string_view source);

std::string fingerprint(const X509* certificate);

}  // namespace qv::net::openssl
