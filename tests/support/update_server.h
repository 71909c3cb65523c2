#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "net/http_server.h"
#include "support/temp_dir.h"

namespace qv::test {

// A static web server on loopback for the files in directory().
class UpdateServer {
public:
    UpdateServer();

    std::string url() const;
    const std::filesystem::path& directory() const { return directory_.path(); }

    // Runs packaging/publish.sh for the channel "beta". Throws Error when it fails.
    void publish(const std::filesystem::path& executable) const;

private:
    TempDir directory_;
    net::HttpServer server_;
};

// The build id of write_fake_build().
inline constexpr std::string_view fake_build_id = "9.9.9-abcdef01-20990101000000";

// Writes a script that stands in for a newer build. It answers --build-hash; otherwise it prints
// "fake build: pid=PID args=ARGUMENTS", also into PATH.ran, and exits.
// `padding` bytes make its download take longer.
void write_fake_build(const std::filesystem::path& path, std::size_t padding = 0);

}  // namespace qv::test
