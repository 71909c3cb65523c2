#pragma once

#include <openssl/ssl.h>

#include <filesystem>
#include <memory>
#include <string>

namespace qv::net {

// PEM files: our certificate with its chain, its key, and the authorities that we trust.
struct TlsFiles {
    std::filesystem::path certificate;
    std::filesystem::path key;
    std::filesystem::path ca_certificate;
};

// A unique_ptr deleter that calls an OpenSSL free function.
template <auto Free>
struct Deleter {
    template <class T>
    void operator()(T* object) const {
        Free(object);
    }
};
using TlsContext = std::unique_ptr<SSL_CTX, Deleter<SSL_CTX_free>>;

// For a server that requires a client certificate from one of the authorities. Throws Error.
TlsContext server_tls_context(const TlsFiles& files);
// For a client that trusts only those authorities. It does not check the host name. Throws Error.
TlsContext client_tls_context(const TlsFiles& files);

// The fingerprint of the peer's certificate. Call after the handshake.
std::string peer_fingerprint(const SSL* connection);

}  // namespace qv::net
