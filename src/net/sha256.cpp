#include "net/sha256.h"

#include <fcntl.h>
#include <fmt/ranges.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include <array>
#include <cerrno>

#include "base/descriptor.h"
#include "base/error.h"
#include "net/openssl.h"

namespace qv::net {

Sha256::Sha256() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    openssl::check(context_ && EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr) == 1);
}

void Sha256::update(std::string_view data) {
    openssl::check(EVP_DigestUpdate(context_.get(), data.data(), data.size()) == 1);
}

std::string Sha256::hex_digest() const {
    const Sha256 copy;  // finalizing a context ends it
    openssl::check(EVP_MD_CTX_copy_ex(copy.context_.get(), context_.get()) == 1);
    std::array<unsigned char, SHA256_DIGEST_LENGTH> digest{};
    openssl::check(EVP_DigestFinal_ex(copy.context_.get(), digest.data(), nullptr) == 1);
    return fmt::format("{:02x}", fmt::join(digest, ""));
}

std::string sha256_hex_of_file(const std::filesystem::path& path) {
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) throw Error(system_error_text(errno));
    Sha256 hash;
    std::array<char, 65536> buffer{};
    while (const ssize_t size = ::read(file.get(), buffer.data(), buffer.size())) {
        if (size > 0) {
            hash.update({buffer.data(), static_cast<std::size_t>(size)});
        } else if (errno != EINTR) {
            throw Error(system_error_text(errno));
        }
    }
    return hash.hex_digest();
}

bool constant_time_equal(std::string_view a, std::string_view b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace qv::net
