#include "web/interface_files.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "base/error.h"
#include "base/text.h"

namespace qv::web {
namespace {

std::string_view content_type(std::string_view path) {
    constexpr auto types = std::to_array<std::pair<std::string_view, std::string_view>>({
        {".css", "text/css; charset=utf-8"},
        {".html", "text/html; charset=utf-8"},
        {".ico", "image/x-icon"},
        {".jpg", "image/jpeg"},
        {".js", "text/javascript; charset=utf-8"},
        {".json", "application/json"},
        {".png", "image/png"},
        {".svg", "image/svg+xml"},
        {".txt", "text/plain; charset=utf-8"},
        {".webmanifest", "application/manifest+json"},
        {".webp", "image/webp"},
        {".woff2", "font/woff2"},
    });
    const auto type =
        std::ranges::find_if(types, [&](const auto& known) { return path.ends_with(known.first); });
    return type == types.end() ? "application/octet-stream" : type->second;
}

const EmbeddedFile& file_for(std::string_view path, std::span<const EmbeddedFile> files) {
    const auto at = [&](std::string_view wanted) {
        return std::ranges::find(files, wanted, &EmbeddedFile::path);
    };
    auto file = at(path);
    if (file == files.end()) file = at("/index.html");
    if (file == files.end()) throw Error("the interface has no index.html");
    return *file;
}

std::string decompress(const EmbeddedFile& file) {
    constexpr int gzip_format = 15 + 16;
    std::string content(file.size, '\0');
    z_stream stream{};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(file.gzip.data()));
    stream.avail_in = static_cast<uInt>(file.gzip.size());
    stream.next_out = reinterpret_cast<Bytef*>(content.data());
    stream.avail_out = static_cast<uInt>(content.size());
    const bool whole =
        inflateInit2(&stream, gzip_format) == Z_OK && inflate(&stream, Z_FINISH) == Z_STREAM_END;
    inflateEnd(&stream);
    if (!whole) throw Error("{} cannot be unpacked", file.path);
    return content;
}

bool accepts_gzip(const net::Request& request) {
    for (const std::string_view coding : split(request.header("accept-encoding"), ',')) {
        const std::string_view name = trim(coding.substr(0, coding.find(';')));
        if (equal_ignoring_ascii_case(name, "gzip")) return !coding.ends_with("q=0");
    }
    return false;
}

// Allows only our own scripts, whatever a player name or chat line contains, and forbids framing.
// Older browsers do not count websockets as 'self'.
constexpr std::string_view policy =
    "default-src 'self'; connect-src 'self' ws: wss:; base-uri 'none'; form-action 'self'; "
    "frame-ancestors 'none'";

}  // namespace

net::Response interface_file(const net::Request& request, std::span<const EmbeddedFile> files) {
    if (request.method != "GET" && request.method != "HEAD") {
        return net::Response::text(405, "Method not allowed");
    }
    const EmbeddedFile& file = file_for(request.path, files);
    const std::string tag = fmt::format("\"{}\"", file.hash);
    // Asset names contain a content hash, so they can be cached forever.
    const bool lasting = file.path.starts_with("/assets/");

    net::Response response;
    response.headers = {{"ETag", tag},
                        {"Cache-Control", lasting ? "max-age=31536000, immutable" : "no-cache"},
                        {"Vary", "Accept-Encoding"},
                        {"Content-Security-Policy", std::string(policy)}};
    if (request.header("if-none-match").find(tag) != std::string_view::npos) {
        response.status = 304;
        return response;
    }
    response.content_type = content_type(file.path);
    if (accepts_gzip(request)) {
        response.headers.push_back({"Content-Encoding", "gzip"});
        response.static_body = file.gzip;
    } else {
        response.body = decompress(file);
    }
    return response;
}

}  // namespace qv::web
