#include "host/game_download.h"

#include <fmt/ranges.h>

#include <set>

#include "base/directory.h"
#include "base/error_prefix.h"
#include "base/file.h"
#include "base/file_lock.h"
#include "base/log.h"
#include "base/random.h"
#include "base/temporary_file.h"
#include "host/install_layout.h"
#include "net/http_client.h"

namespace qv::host {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view temporary_prefix = "urt43_dl_";

void remove_ignoring_errors(const fs::path& path) {
    std::error_code ignored;
    fs::remove(path, ignored);
}

TemporaryFile create_archive(const fs::path& directory) {
    const fs::path path = directory / (std::string(temporary_prefix) + random_text(12));
    return with_error_prefix("Cannot create archive file: " + path.string(),
                             [&] { return TemporaryFile(path); });
}

// A path to the content, also once the name is removed.
fs::path open_path(const TemporaryFile& file) {
    return fmt::format("/proc/self/fd/{}", file.descriptor());
}

void probe(const net::HttpClient& http, const std::string& url, const std::stop_token& stop) {
    try {
        const net::HttpResponse response = http.head(url, stop, std::chrono::seconds(60));
        if (!response.ok()) throw Error("HEAD probe returned HTTP {}", response.status_text());
    } catch (const net::HttpError& error) {
        throw Error("HEAD probe failed: {}", error.what());
    }
}

void download(const UrtMirror& mirror, TemporaryFile& archive, const std::stop_token& stop) {
    log::info("Downloading UrT archive via libcurl", {{"url", mirror.url}});
    const net::HttpClient http(
        {.timeout = std::chrono::seconds(1800), .redirects = 10, .user_agent = "QV-Wizard/1.0"});
    probe(http, mirror.url, stop);
    std::uint64_t size = 0;
    const std::string write_failure = "Write failed: " + archive.path().string();
    const auto write = [&](std::string_view chunk) {
        with_error_prefix(write_failure, [&] { archive.write(chunk); });
        size += chunk.size();
    };
    try {
        const net::HttpResponse response = http.download(mirror.url, write, {.stop = stop});
        if (!response.ok()) throw Error("GET returned HTTP {}", response.status_text());
    } catch (const net::DownloadInterrupted& error) {
        throw Error("Download interrupted: {}", error.what());
    } catch (const net::HttpError& error) {
        throw Error("GET request failed: {}", error.what());
    }

    if (size < mirror.min_bytes) {
        throw Error("Downloaded {} bytes, expected >= {} — possibly an error page", size,
                    mirror.min_bytes);
    }
    validate_archive(open_path(archive), mirror.format);
    log::info("Download complete and validated", {{"url", mirror.url}, {"bytes", size}});
}

void unpack(const fs::path& archive, ArchiveFormat format, const fs::path& install_dir,
            const std::stop_token& stop) {
    check_archive(archive, format);
    // A hub and its bot can install into the same directory.
    const Descriptor lock = lock_for_replacement(install_dir, stop);
    const fs::path marker = incomplete_marker_path(install_dir);
    with_error_prefix(marker.native(), [&] { replace_file(marker, ""); });
    extract_archive(archive, install_dir, format, stop);
    if (!fs::is_directory(game_data_dir(install_dir))) {
        throw BadArchive("Extraction produced no q3ut4/ directory under {}", install_dir.string());
    }
    if (const auto executable = find_urt_binary(install_dir)) make_executable(*executable);
    fs::remove(marker);
}

fs::path cached_path(const UrtMirror& mirror, const fs::path& cache_dir) {
    const std::string name = mirror.url.substr(mirror.url.rfind('/') + 1);
    return cache_dir / (name.empty() ? "urt43_download" : name);
}

// Only a BadArchive deletes the file. Other errors, such as a full disk, say nothing about it.
void unpack_cached(const fs::path& archive, ArchiveFormat format, const fs::path& install_dir,
                   const std::stop_token& stop) {
    try {
        unpack(archive, format, install_dir, stop);
    } catch (const BadArchive&) {
        remove_ignoring_errors(archive);
        throw;
    }
}

// Returns why the archive was rejected; nothing when the game was installed from it. The operator
// may have supplied the file, or may still be copying it, so one that is not unpacked stays.
std::optional<std::string> install_from_cache(const fs::path& archive, const UrtMirror& mirror,
                                              const fs::path& install_dir,
                                              const std::stop_token& stop) {
    try {
        const std::uintmax_t size = fs::file_size(archive);
        if (size < mirror.min_bytes) {
            throw Error("it has {} bytes, expected >= {}", size, mirror.min_bytes);
        }
        validate_archive(archive, mirror.format);
        log::info("Reusing cached UrT archive",
                  {{"url", mirror.url}, {"path", archive.string()}, {"bytes", size}});
    } catch (const std::runtime_error& error) {
        return fmt::format("The archive {} was rejected: {}", archive.string(), error.what());
    }
    try {
        unpack_cached(archive, mirror.format, install_dir, stop);
    } catch (const BadArchive& error) {
        return fmt::format("The archive {} was rejected and deleted: {}", archive.string(),
                           error.what());
    }
    return std::nullopt;
}

// A process that is killed during a download leaves its temporary file in the cache.
void remove_abandoned_downloads(const fs::path& cache_dir) {
    for (const fs::directory_entry& entry : fs::directory_iterator(cache_dir)) {
        if (entry.path().filename().string().starts_with(temporary_prefix)) {
            remove_ignoring_errors(entry.path());
        }
    }
}

void install_through_cache(const UrtMirror& mirror, const fs::path& install_dir,
                           const fs::path& cache_dir, const std::stop_token& stop) {
    const fs::path cached = cached_path(mirror, cache_dir);
    remove_abandoned_downloads(cache_dir);
    TemporaryFile archive = create_archive(cache_dir);
    download(mirror, archive, stop);
    // Not synced to disk: an archive damaged by a power failure fails to unpack and is deleted.
    with_error_prefix(cached.native(), [&] { archive.rename_to(cached); });
    unpack_cached(cached, mirror.format, install_dir, stop);
}

void install_without_cache(const UrtMirror& mirror, const fs::path& install_dir,
                           const std::stop_token& stop) {
    // Not in /tmp, which can be a small part of the memory.
    TemporaryFile archive = create_archive(install_dir);
    fs::remove(archive.path());  // a killed process leaves nothing behind
    download(mirror, archive, stop);
    unpack(open_path(archive), mirror.format, install_dir, stop);
}

void create_or_throw(std::string_view label, const fs::path& directory) {
    with_error_prefix(fmt::format("Failed to create {}{}", label, directory.string()),
                      [&] { create_directory_tree(directory); });
}

}  // namespace

void download_and_extract_game(const std::vector<UrtMirror>& mirrors, const fs::path& install_dir,
                               const std::optional<fs::path>& cache_dir,
                               const std::stop_token& stop) {
    create_or_throw("", install_dir);
    if (cache_dir) create_or_throw("cache dir ", *cache_dir);

    std::set<std::string> rejections;  // mirrors can share a cached file
    std::string failures;
    for (const UrtMirror& mirror : mirrors) {
        if (cache_dir && path_exists(cached_path(mirror, *cache_dir))) {
            const auto rejection =
                install_from_cache(cached_path(mirror, *cache_dir), mirror, install_dir, stop);
            if (!rejection) return;
            if (rejections.insert(*rejection + '\n').second) log::warn(*rejection);
        }
        log::info("Trying UrT mirror", {{"url", mirror.url}});
        try {
            if (cache_dir) {
                install_through_cache(mirror, install_dir, *cache_dir, stop);
            } else {
                install_without_cache(mirror, install_dir, stop);
            }
            log::info("Mirror succeeded", {{"url", mirror.url}});
            return;
        } catch (const std::runtime_error& error) {
            log::warn("Mirror failed, trying next", {{"url", mirror.url}, {"error", error.what()}});
            failures += fmt::format("\n  - {}: {}", mirror.url, error.what());
        }
    }
    throw Error(
        "{}All {} UrT 4.3 download mirrors failed:{}\n"
        "To install the game by hand, see \"Supplying the game\" in docs/operating.md",
        fmt::join(rejections, ""), mirrors.size(), failures);
}

}  // namespace qv::host
