#include "support/update_server.h"

#include "base/error.h"
#include "base/file.h"
#include "base/process.h"
#include "support/paths.h"

namespace qv::test {

UpdateServer::UpdateServer()
    : server_({.name = "updates", .address = "127.0.0.1:0"}, [this](const net::Request& request) {
          const auto file = directory_ / request.path.substr(1);
          if (!std::filesystem::is_regular_file(file)) return net::Response::text(404, "");
          return net::Response::text(200, read_file(file));
      }) {}

std::string UpdateServer::url() const {
    return fmt::format("http://127.0.0.1:{}", server_.port());
}

void UpdateServer::publish(const std::filesystem::path& executable) const {
    const ProcessResult result =
        run_process({source_dir() + "/packaging/publish.sh", "--base-url", url(), "--executable",
                     executable, "beta", directory()});
    if (result.status != 0) throw Error("publish.sh failed: {}", result.errors);
}

void write_fake_build(const std::filesystem::path& path, std::size_t padding) {
    const std::string script = fmt::format(R"(#!/bin/sh
if [ "$1" = --build-hash ]; then echo {}; else echo "fake build: pid=$$ args=$*" | tee "$0.ran"; fi
exit 0
)",
                                           fake_build_id);
    replace_file(path, script + std::string(padding, '#'), 0755);
}

}  // namespace qv::test
