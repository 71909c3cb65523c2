#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qv::net {

// The parts of an absolute URL, split by the same parser that HttpClient uses.
struct Url {
    std::string scheme;      // lower case
    std::string host;        // lower case; IPv6 addresses keep their brackets; empty for "file:"
    std::uint16_t port = 0;  // the scheme's default if the URL has none; 0 if that is unknown
    std::string path;        // percent-encoded; at least "/"
    std::string query;       // without the "?"

    // True for "localhost", "127.0.0.1" and "[::1]".
    bool is_loopback() const;
};

// Accepts any scheme. Throws Error with the parser's message, which does not repeat the URL.
Url parse_url(const std::string& text);

// Percent-encodes the text for use as one path segment or query value.
std::string url_encode(std::string_view text);

}  // namespace qv::net
