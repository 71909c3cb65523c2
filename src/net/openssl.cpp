#include "net/openssl.h"

#include <openssl/err.h>
#include <openssl/pem.h>

#include <span>

#include "base/error_prefix.h"
#include "base/file.h"

namespace qv::net::openssl {

void check(bool success) {
    if (success) return;
    char text[256];
    ERR_error_string_n(ERR_peek_last_error(), text, sizeof(text));
    ERR_clear_error();
    throw Error("{}", text);
}

Bio reader(std::string_view text) {
    Bio bio(BIO_new_mem_buf(text.empty() ? "" : text.data(), static_cast<int>(text.size())));
    check(bio != nullptr);
    return bio;
}

int no_password(char*, int, int, void*) {
    return 0;
}

std::string read_pem_file(const std::filesystem::path& path) {
    return with_error_prefix(path.string(), [&] { return read_file(path); });
}

std::vector<Certificate> parse_certificates(std::string_view pem, std::string_view source) {
    const Bio bio = reader(pem);
    std::vector<Certificate> certificates;
    while (X509* next = PEM_read_bio_X509(bio.get(), nullptr, no_password, nullptr)) {
        certificates.emplace_back(next);
    }
    const bool at_end = ERR_GET_REASON(ERR_peek_last_error()) == PEM_R_NO_START_LINE;
    check(at_end);
    ERR_clear_error();
    if (certificates.empty()) throw Error("No certificates found in {}", source);
    return certificates;
}

std::string fingerprint(const X509* certificate) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    check(X509_digest(certificate, EVP_sha256(), digest, &size) == 1);
    return fmt::format("{:02X}", fmt::join(std::span(digest, size), ":"));
}

}  // namespace qv::net::openssl
