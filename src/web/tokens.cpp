#include "web/tokens.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

#include "base/error.h"
#include "base/random.h"
#include "base/time.h"
#include "model/accounts.h"
#include "net/sha256.h"
#include "record/json.h"

namespace qv::web {
namespace {

constexpr std::int64_t life_seconds = 24 * 60 * 60;

struct Header {
    std::string alg;

    QV_RECORD(Header,
              QV_FIELD(alg));
};

constexpr std::string_view base64url_alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

std::string base64url(std::string_view bytes) {
    std::string text;
    std::uint32_t bits = 0;
    int count = 0;
    for (const unsigned char byte : bytes) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 6; count -= 6)
            text += base64url_alphabet[bits >> (count - 6) & 63];
    }
    if (count > 0) text += base64url_alphabet[bits << (6 - count) & 63];
    return text;
}

std::optional<std::string> from_base64url(std::string_view text) {
    std::string bytes;
    std::uint32_t bits = 0;
    int count = 0;
    for (const char digit : text) {
        const auto value = base64url_alphabet.find(digit);
        if (value == std::string_view::npos) return std::nullopt;
        bits = bits << 6 | static_cast<std::uint32_t>(value);
        count += 6;
        if (count < 8) continue;
        count -= 8;
        bytes += static_cast<char>(bits >> count & 255);
    }
    return bytes;
}

template <class T>
std::optional<T> read_part(std::string_view part) {
    const auto text = from_base64url(part);
    if (!text) return std::nullopt;
    try {
        return record::from_json<T>(*text);
    } catch (const record::ReadError&) {
        return std::nullopt;
    }
}

}  // namespace

std::string Tokens::random_secret() {
    return random_bytes(32);
}

std::string Tokens::signature(std::string_view text) const {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    if (HMAC(EVP_sha256(), secret_.data(), static_cast<int>(secret_.size()),
             reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest,
             &size) == nullptr) {
        throw Error("cannot sign a token");
    }
    return base64url({reinterpret_cast<const char*>(digest), size});
}

std::string Tokens::issue(const AdminUser& user) const {
    const std::int64_t now = unix_seconds(qv::now());
    const Claims claims{user.username, user.id, user.role, now + life_seconds, now};
    const std::string text =
        base64url(R"({"typ":"JWT","alg":"HS256"})") + "." + base64url(record::to_json(claims));
    return text + "." + signature(text);
}

std::optional<Claims> Tokens::check(std::string_view token) const {
    const auto second = token.rfind('.');
    const auto first = token.find('.');
    if (first == std::string_view::npos || first == second) return std::nullopt;

    const std::string expected = signature(token.substr(0, second));
    if (!net::constant_time_equal(token.substr(second + 1), expected)) return std::nullopt;
    const auto header = read_part<Header>(token.substr(0, first));
    if (!header || header->alg != "HS256") return std::nullopt;
    const auto claims = read_part<Claims>(token.substr(first + 1, second - first - 1));
    if (!claims || claims->exp <= unix_seconds(now())) return std::nullopt;
    return claims;
}

}  // namespace qv::web
