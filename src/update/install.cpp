#include "update/install.h"

#include <exception>
#include <optional>
#include <system_error>

#include "base/critical_section.h"
#include "base/file_lock.h"
#include "base/log.h"
#include "base/process.h"
#include "base/temporary_file.h"
#include "base/text.h"
#include "net/http_client.h"
#include "net/sha256.h"

namespace qv::update {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

bool has_digest(const fs::path& file, std::string_view sha256) {
    try {
        return net::sha256_hex_of_file(file) == sha256;
    } catch (const Error& error) {
        log::debug("Cannot read the executable",
                   {{"path", file.string()}, {"error", error.what()}});
        return false;
    }
}

void download_and_verify(const PlatformBinary& target, TemporaryFile& file,
                         const std::stop_token& stop) {
    log::info("Downloading update...", {{"url", target.url}});
    net::Sha256 digest;
    std::uint64_t size = 0;
    const auto write = [&](std::string_view chunk) {
        file.write(chunk);
        digest.update(chunk);
        size += chunk.size();
    };
    const net::HttpClient client({.timeout = 300s, .redirects = 10});
    const net::HttpResponse response = client.download(target.url, write, {.stop = stop});
    if (!response.ok()) throw Error("Download failed with HTTP {}", response.status_text());

    log::info("Download complete, verifying SHA-256...", {{"size", size}});
    if (digest.hex_digest() != target.sha256) {
        throw Error("SHA-256 mismatch: expected {}, got {}", target.sha256, digest.hex_digest());
    }
    log::info("SHA-256 verified OK");
    file.finish(0755);
}

void check_that_it_starts(const fs::path& file) {
    std::string reason;
    try {
        const ProcessResult result = run_process({file, "--build-hash"}, {.timeout = 60s});
        if (result.status == 0) return;
        reason = fmt::format("exit status {}: {}", result.status, trim(result.errors));
    } catch (const Error& error) {
        reason = error.what();
    }
    throw Error("the new build cannot start on this host: {}", reason);
}

// The path of a new hard link to the executable. The replacement is atomic, so it does not depend
// on one: nullopt on a file system without hard links.
std::optional<fs::path> back_up(const fs::path& executable) {
    fs::path backup = fs::path(executable).replace_extension("old");
    if (backup == executable) return std::nullopt;
    std::error_code error;
    fs::remove(backup, error);
    if (error) throw Error("removing stale backup {}: {}", backup.string(), error.message());
    fs::create_hard_link(executable, backup, error);
    if (!error) return backup;
    log::warn("Cannot back up the executable", {{"error", error.message()}});
    return std::nullopt;
}

void apply_update(TemporaryFile& file, const fs::path& executable) {
    if (!fs::exists(executable)) {
        throw Error("current_exe does not exist on disk: {}", executable.string());
    }
    check_that_it_starts(file.path());

    const std::optional<fs::path> backup = back_up(executable);
    std::error_code ignored;
    try {
        file.rename_to(executable);
    } catch (const Error& error) {
        if (backup) fs::remove(*backup, ignored);
        throw Error("installing {} → {}: {}", file.path().string(), executable.string(),
                    error.what());
    }
    log::info("Binary updated successfully", {{"path", executable.string()}});
    if (backup) fs::remove(*backup, ignored);
}

}  // namespace

void install_update(const PlatformBinary& target, const std::stop_token& stop,
                    const fs::path& executable) {
    auto stage = InstallError::Stage::Download;
    try {
        const CriticalSection critical;
        // Executables in the same directory share the temporary file.
        const Descriptor lock = lock_for_replacement(executable.parent_path(), stop);
        if (has_digest(executable, target.sha256)) {
            log::info("The offered build is already installed", {{"path", executable.string()}});
            return;
        }
        const fs::path temporary = executable.parent_path() / ".qv-update-tmp";
        fs::remove(temporary);  // left by a process that was killed
        TemporaryFile file(temporary);
        download_and_verify(target, file, stop);
        stage = InstallError::Stage::Apply;
        apply_update(file, executable);
    } catch (const std::exception& error) {
        throw InstallError(stage, error.what());
    }
}

bool is_running(const PlatformBinary& target) {
    return has_digest("/proc/self/exe", target.sha256);
}

void restart() {
    try {
        std::vector<std::string> arguments = process_arguments();
        arguments.erase(arguments.begin());
        log::info("Restarting with updated binary...",
                  {{"exe", executable_path().string()}, {"args", join(arguments, " ")}});
        restart_process();
    } catch (const std::exception& error) {
        log::error("Failed to exec() updated binary", {{"error", error.what()}});
    }
    exit_process(1);
}

void install_and_restart(const PlatformBinary& target, std::string_view label,
                         const std::stop_token& stop) {
    try {
        install_update(target, stop);
    } catch (const InstallError& error) {
        const bool in_download = error.stage == InstallError::Stage::Download;
        log::error(fmt::format("{}: {} failed", label, in_download ? "download" : "apply_update"),
                   {{"error", error.what()}});
        return;
    }
    log::info(fmt::format("{} applied, restarting...", label));
    if (wait_for_critical_sections(stop)) restart();
}

}  // namespace qv::update
