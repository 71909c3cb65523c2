#include "net/tls.h"

#include <openssl/err.h>
#include <openssl/pem.h>

#include <vector>

#include "base/error.h"
#include "net/openssl.h"

namespace qv::net {
namespace {

using namespace openssl;

std::vector<Certificate> load_certificates(const std::filesystem::path& path) {
    return parse_certificates(read_pem_file(path), path.string());
}

Key load_key(const std::filesystem::path& path) {
    const std::string text = read_pem_file(path);
    Key key(PEM_read_bio_PrivateKey(reader(text).get(), nullptr, no_password, nullptr));
    ERR_clear_error();
    if (!key) throw Error("No private key found in {}", path.string());
    return key;
}

// Presents our certificate and requires one from the peer, issued by one of the authorities.
TlsContext mutual_tls_context(const SSL_METHOD* method, const TlsFiles& files) {
    const std::vector<Certificate> chain = load_certificates(files.certificate);
    const Key key = load_key(files.key);
    const std::vector<Certificate> authorities = load_certificates(files.ca_certificate);

    TlsContext context(SSL_CTX_new(method));
    check(context != nullptr);
    check(SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION) == 1);
    check(SSL_CTX_use_certificate(context.get(), chain.front().get()) == 1);
    for (std::size_t i = 1; i < chain.size(); ++i) {
        check(SSL_CTX_add1_chain_cert(context.get(), chain[i].get()) == 1);
    }
    check(SSL_CTX_use_PrivateKey(context.get(), key.get()) == 1);

    X509_STORE* trusted = SSL_CTX_get_cert_store(context.get());
    for (const Certificate& authority : authorities) {
        check(X509_STORE_add_cert(trusted, authority.get()) == 1);
        check(SSL_CTX_add_client_CA(context.get(), authority.get()) == 1);
    }
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    return context;
}

}  // namespace

TlsContext server_tls_context(const TlsFiles& files) {
    TlsContext context = mutual_tls_context(TLS_server_method(), files);
    // Without a session id context OpenSSL refuses clients that resume a session.
    check(SSL_CTX_set_session_id_context(
              context.get(), reinterpret_cast<const unsigned char*>("quorvane"), 8) == 1);
    return context;
}

TlsContext client_tls_context(const TlsFiles& files) {
    return mutual_tls_context(TLS_client_method(), files);
}

std::string peer_fingerprint(const SSL* connection) {
    const X509* certificate = SSL_get0_peer_certificate(connection);
    return certificate ? fingerprint(certificate) : std::string();
}

}  // namespace qv::net
