#include "web/interface_files.h"

#include <gtest/gtest.h>

#include <array>

namespace qv::web {
namespace {

using net::Response;

TEST(InterfaceFiles, support_compression_and_conditional_requests) {
    const auto files = embedded_files();
    const auto send = [&](std::string path, std::vector<net::Header> headers = {}) {
        return interface_file({.method = "GET", .path = std::move(path), .headers = headers},
                              files);
    };
    const auto header = [](const Response& response, std::string_view name) {
        for (const net::Header& each : response.headers) {
            if (each.name == name) return each.value;
        }
        return std::string();
    };
    const Response plain = send("/");
    EXPECT_EQ(plain.content_type, "text/html; charset=utf-8");
    EXPECT_TRUE(plain.body.starts_with("<!doctype html>"));
    EXPECT_TRUE(plain.body.ends_with("</html>\n"));
    EXPECT_EQ(header(plain, "Content-Encoding"), "");

    const Response packed = send("/players/7", {{"Accept-Encoding", "br, gzip;q=0.8"}});
    EXPECT_EQ(header(packed, "Content-Encoding"), "gzip");
    EXPECT_TRUE(packed.static_body.starts_with("\x1f\x8b"));
    EXPECT_EQ(send("/", {{"accept-encoding", "gzip;q=0"}}).body, plain.body);

    const std::string tag = header(plain, "ETag");
    EXPECT_EQ(send("/", {{"If-None-Match", tag}}).status, 304);
    EXPECT_EQ(send("/", {{"If-None-Match", tag}}).body, "");
    EXPECT_EQ(send("/", {{"If-None-Match", "\"other\""}}).status, 200);
}

TEST(InterfaceFiles, are_cached_forever_only_with_hashed_names) {
    const auto gzip = embedded_files().front().gzip;
    const std::size_t size = embedded_files().front().size;
    const std::array<EmbeddedFile, 2> files = {
        {{"/assets/index-4f2a.js", gzip, size, "1"}, {"/index.html", gzip, size, "2"}}};
    const auto kept = [&](const char* path) {
        return interface_file({.method = "GET", .path = path}, files).headers[1].value;
    };
    EXPECT_EQ(kept("/assets/index-4f2a.js"), "max-age=31536000, immutable");
    EXPECT_EQ(kept("/assets/index-0000.js"), "no-cache");  // gone with an older version
    EXPECT_EQ(kept("/"), "no-cache");
}

}  // namespace
}  // namespace qv::web
