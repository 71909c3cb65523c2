// Downloading and unpacking a game archive over loopback, beside `curl` followed by `bsdtar`.
// QV_BENCH_ARCHIVE_MB sets the archive's size (default 600).
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <cstdlib>
#include <fstream>

#include "base/descriptor.h"
#include "base/directory.h"
#include "base/file.h"
#include "base/log.h"
#include "base/process.h"
#include "base/random.h"
#include "base/text.h"
#include "base/thread.h"
#include "host/game_download.h"
#include "support/memory_usage.h"
#include "support/temp_dir.h"

namespace {

using namespace qv;
namespace fs = std::filesystem;

constexpr std::size_t megabyte = 1024 * 1024;

void run(const std::vector<std::string>& arguments) {
    const auto result = run_process(arguments, {.timeout = std::chrono::minutes(10)});
    if (result.status != 0) throw Error("{} failed: {}", arguments.front(), result.errors);
}

// Like the real release: deflated entries whose content is compressed already.
void create_archive(const fs::path& path) {
    const char* size = std::getenv("QV_BENCH_ARCHIVE_MB");
    const int megabytes = parse_number<int>(size ? size : "").value_or(600);
    const test::TempDir source;
    create_directory_tree(source / "Game/q3ut4");
    for (int i = 0; i < megabytes; ++i) {
        std::ofstream(source / fmt::format("Game/q3ut4/{}.pk3", i / 30), std::ios::app)
            << random_bytes(megabyte);
    }
    run({"bsdtar", "--format=zip", "-cf", path, "-C", source.path(), "Game"});
}

// Serves the archive from disk; net::HttpServer would hold it in the memory that is measured.
class Mirror {
public:
    Mirror() {
        create_archive(archive_);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        auto* generic = reinterpret_cast<sockaddr*>(&address);
        socklen_t length = sizeof address;
        if (bind(listener_.get(), generic, length) != 0 || listen(listener_.get(), 8) != 0 ||
            getsockname(listener_.get(), generic, &length) != 0) {
            throw Error(system_error_text(errno));
        }
        url_ = fmt::format("http://127.0.0.1:{}/game.zip", ntohs(address.sin_port));
        thread_ = start_thread("mirror", [this](std::stop_token) {
            while (
                const Descriptor peer{accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC)}) {
                respond(peer);
            }
        });
    }
    ~Mirror() { shutdown(listener_.get(), SHUT_RDWR); }

    const std::string& url() const { return url_; }

private:
    void respond(const Descriptor& peer) const {
        std::array<char, 65536> buffer{};
        if (read(peer.get(), buffer.data(), buffer.size()) <= 0) return;
        write_all(peer.get(),
                  fmt::format("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: {}\r\n\r\n",
                              fs::file_size(archive_)));
        if (buffer[0] == 'H') return;
        std::ifstream file(archive_, std::ios::binary);
        while (file.read(buffer.data(), buffer.size()).gcount() > 0) {
            write_all(peer.get(), {buffer.data(), static_cast<std::size_t>(file.gcount())});
        }
    }

    const test::TempDir directory_;
    const fs::path archive_ = directory_ / "game.zip";
    const Descriptor listener_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    std::string url_;
    std::jthread thread_;
};

const std::string& archive_url() {
    static const Mirror mirror;
    return mirror.url();
}

void download_and_extract(benchmark::State& state) {
    const log::Capture quiet;
    const std::vector<host::UrtMirror> mirrors = {{archive_url(), megabyte}};
    const double before = test::peak_resident_megabytes();
    for (auto _ : state) {
        const test::TempDir target;
        host::download_and_extract_game(mirrors, target / "game", target / "cache");
    }
    state.counters["extra_memory_MB"] = test::peak_resident_megabytes() - before;
}
BENCHMARK(download_and_extract)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);

void curl_then_bsdtar(benchmark::State& state) {
    const std::string url = archive_url();
    for (auto _ : state) {
        const test::TempDir target;
        run({"curl", "--fail", "--silent", "--output", target / "game.zip", url});
        run({"bsdtar", "-xf", target / "game.zip", "-C", target.path(), "--strip-components=1"});
    }
}
BENCHMARK(curl_then_bsdtar)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
