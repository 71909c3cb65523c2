#include "net/tls.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <vector>

#include "base/error.h"
#include "base/file.h"

namespace qv::net {
namespace {

using Certificate = std::unique_ptr<X509, Deleter<X509_free>>;
using Key = std::unique_ptr<EVP_PKEY, Deleter<EVP_PKEY_free>>;
using Memory = std::unique_ptr<BIO, Deleter<BIO_vfree>>;

// The library keeps its errors in a queue of the thread: the newest says most.
void check(bool success) {
    if (success) return;
    char text[256];
    ERR_error_string_n(ERR_peek_last_error(), text, sizeof(text));
    ERR_clear_error();
    throw Error("{}", text);
}

// Over the text, which must outlive it.
Memory reader(const std::string& text) {
    Memory memory(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
    check(memory != nullptr);
    return memory;
}

std::vector<Certificate> load_certificates(const std::filesystem::path& path) {
    const std::string text = read_file(path);
    const Memory memory = reader(text);
    std::vector<Certificate> certificates;
    while (X509* next = PEM_read_bio_X509(memory.get(), nullptr, nullptr, nullptr)) {
        certificates.emplace_back(next);
    }
    const bool at_end = ERR_GET_REASON(ERR_peek_last_error()) == PEM_R_NO_START_LINE;
    check(at_end);
    ERR_clear_error();
    if (certificates.empty()) throw Error("No certificates found in {}", path.string());
    return certificates;
}

int no_password(char*, int, int, void*) {
    return 0;
}

Key load_key(const std::filesystem::path& path) {
    const std::string text = read_file(path);
    const Memory memory = reader(text);
    Key key(PEM_read_bio_PrivateKey(memory.get(), nullptr, no_password, nullptr));
    ERR_clear_error();
    if (!key) throw Error("No private key found in {}", path.string());
    return key;
}

std::string der(X509* certificate) {
    unsigned char* bytes = nullptr;
    const int size = i2d_X509(certificate, &bytes);
    check(size > 0);
    std::string text(reinterpret_cast<char*>(bytes), static_cast<std::size_t>(size));
    OPENSSL_free(bytes);
    return text;
}

}  // namespace

std::string cert_fingerprint(std::string_view der) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    check(EVP_Digest(der.data(), der.size(), digest, &size, EVP_sha256(), nullptr) == 1);
    std::string text;
    for (unsigned int i = 0; i < size; ++i) {
        if (i > 0) text += ':';
        text += fmt::format("{:02X}", digest[i]);
    }
    return text;
}

TlsContext server_tls_context(const TlsFiles& files) {
    const std::vector<Certificate> chain = load_certificates(files.certificate);
    const Key key = load_key(files.key);
    const std::vector<Certificate> authorities = load_certificates(files.ca_certificate);

    TlsContext context(SSL_CTX_new(TLS_server_method()));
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
    // Without a name for its sessions the library refuses callers who resume one.
    check(SSL_CTX_set_session_id_context(
              context.get(), reinterpret_cast<const unsigned char*>("quorvane"), 8) == 1);
    return context;
}

std::string peer_fingerprint(const SSL* connection) {
    const Certificate certificate(SSL_get1_peer_certificate(connection));
    return certificate ? cert_fingerprint(der(certificate.get())) : std::string();
}

}  // namespace qv::net
