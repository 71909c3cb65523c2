#include "net/url.h"

#include <curl/curl.h>

#include <memory>

#include "base/ascii.h"
#include "base/error.h"
#include "base/text.h"

namespace qv::net {
namespace {

// Empty if the URL has no such part.
std::string url_part(CURLU* url, CURLUPart which, unsigned flags = 0) {
    char* raw = nullptr;
    if (curl_url_get(url, which, &raw, flags) != CURLUE_OK) return {};
    const std::unique_ptr<char, decltype(&curl_free)> text(raw, curl_free);
    return text.get();
}

}  // namespace

bool Url::is_loopback() const {
    return host == "localhost" || host == "127.0.0.1" || host == "[::1]";
}

Url parse_url(const std::string& text) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
    if (!url) throw std::bad_alloc();
    const CURLUcode result =
        text.find('\0') != std::string::npos
            ? CURLUE_MALFORMED_INPUT
            : curl_url_set(url.get(), CURLUPART_URL, text.c_str(), CURLU_NON_SUPPORT_SCHEME);
    if (result != CURLUE_OK) throw Error("{}", curl_url_strerror(result));

    const std::string port = url_part(url.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT);
    return {.scheme = lower(url_part(url.get(), CURLUPART_SCHEME)),
            .host = lower(url_part(url.get(), CURLUPART_HOST)),
            .port = parse_number<std::uint16_t>(port).value_or(0),
            .path = url_part(url.get(), CURLUPART_PATH),
            .query = url_part(url.get(), CURLUPART_QUERY)};
}

std::string url_encode(std::string_view text) {
    std::string encoded;
    for (const unsigned char byte : text) {
        const bool unreserved = is_ascii_alphanumeric(static_cast<char>(byte)) || byte == '-' ||
                                byte == '.' || byte == '_' || byte == '~';
        if (unreserved) {
            encoded += static_cast<char>(byte);
        } else {
            encoded += fmt::format("%{:02X}", byte);
        }
    }
    return encoded;
}

}  // namespace qv::net
