#include "gamefiles/map_download.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "base/error_prefix.h"
#include "base/file.h"
#include "base/log.h"
#include "base/pattern.h"
#include "base/random.h"
#include "base/temporary_file.h"
#include "base/text.h"
#include "gamefiles/paths.h"
#include "net/http_client.h"

namespace qv::gamefiles {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view download_dir_hint =
    " Set `map_repo.download_dir` in the client's TOML config to an existing directory the bot "
    "user can write to (the game server will still load maps from it).";
constexpr std::string_view read_only_hint =
    " This bot was installed with an older version whose systemd unit sandboxed /home as "
    "read-only. Re-run the QV installer on the server (`curl -sSL "
    "https://updates.quorvane.invalid/api/updates/install-qv.sh | sudo bash`) to regenerate the "
    "service unit with the correct ReadWritePaths.";

void check_filename(const std::string& filename) {
    static const Pattern valid(R"(^[A-Za-z0-9._()+\-]+\.pk3\z)");
    if (!valid.found_in(filename)) throw Error("Invalid filename: {}", filename);
}

bool has_host(const std::string& url, const std::string& host) try {
    return net::parse_url(url).host == host;
} catch (const Error&) {
    return false;
}

void check_url(const std::string& text, const std::vector<std::string>& allowed_hosts) {
    const net::Url url =
        with_error_prefix("Invalid download URL", [&] { return net::parse_url(text); });
    if (url.host.empty()) throw Error("Download URL has no host");
    if (url.scheme != "https" && !(url.scheme == "http" && url.is_loopback())) {
        throw Error("Download URL scheme must be https (got {})", url.scheme);
    }
    const auto matches = [&](const std::string& allowed) { return has_host(allowed, url.host); };
    if (!allowed_hosts.empty() && std::ranges::none_of(allowed_hosts, matches)) {
        throw Error("Download host '{}' not in allowlist", url.host);
    }
}

void check_response(const net::HttpResponse& response, std::uint64_t size_limit) {
    // Repositories answer a missing file with an error page and status 200.
    const std::string type = lower(response.header("content-type"));
    for (const std::string_view refused : {"text/html", "application/json"}) {
        if (type.find(refused) != type.npos) throw Error("Unexpected content-type: {}", type);
    }
    if (const auto length = response.content_length(); length > size_limit) {
        throw Error("File too large ({} bytes)", *length);
    }
}

std::vector<fs::path> candidate_directories(const MapDownload& download) {
    std::vector<fs::path> candidates;
    const auto add = [&](fs::path directory) {
        if (!directory.has_filename()) directory = directory.parent_path();  // trailing separator
        if (directory.empty()) directory = ".";
        if (std::ranges::count(candidates, directory) == 0) candidates.push_back(directory);
    };
    const std::string configured(trim(download.download_dir.value_or("")));
    if (!configured.empty()) add(expand_home(configured));
    if (const auto directory = game_dir_from_log(download.game_log)) add(*directory);
    if (download.bot == nullptr) return candidates;
    for (const std::string_view variable : {"fs_homepath", "fs_basepath"}) {
        if (const auto directory = game_dir_from_cvar(*download.bot, variable)) add(*directory);
    }
    return candidates;
}

// Why no file can be created in the directory; nullopt when one can.
std::optional<std::string> write_problem(const fs::path& directory) try {
    if (std::error_code ignored; !exists(directory, ignored)) return "missing";
    TemporaryFile::in(directory);
    return std::nullopt;
} catch (const Error& error) {
    return error.what();
}

fs::path choose_directory(const std::vector<fs::path>& candidates) {
    if (candidates.empty()) {
        throw Error(
            "Cannot determine game server directory (game_log not set, and no "
            "fs_homepath/fs_basepath available). Set `map_repo.download_dir` in the client's TOML "
            "config to a writable q3ut4 directory.");
    }
    std::vector<std::string> tried;
    bool all_read_only = true;
    for (const fs::path& directory : candidates) {
        const auto problem = write_problem(directory);
        if (!problem) return directory;
        tried.push_back(fmt::format("{} ({})", directory.string(), *problem));
        all_read_only = all_read_only && problem == system_error_text(EROFS);
    }
    throw Error("No writable q3ut4 directory found. Tried: {}.{}", join(tried, "; "),
                all_read_only ? read_only_hint : download_dir_hint);
}

// Returns the number of bytes received.
std::uint64_t fetch(const MapDownload& download, TemporaryFile& file,
                    const std::stop_token& stop) try {
    const net::HttpClient client(
        {.timeout = std::chrono::seconds(300), .redirects = 10, .user_agent = "qv-bot/map-repo"});
    std::uint64_t size = 0;
    const net::HttpResponse response = client.download(
        download.url,
        [&](std::string_view chunk) {
            with_error_prefix("Write failed", [&] { file.write(chunk); });
            size += chunk.size();
        },
        {.on_redirect = [&](const std::string& url) { check_url(url, download.allowed_hosts); },
         .on_response = [&](const auto& head) { check_response(head, download.size_limit); },
         .size_limit = download.size_limit,
         .stop = stop});
    if (!response.ok()) throw Error("HTTP {} downloading {}", response.status_text(), download.url);
    return size;
} catch (const net::ResponseTooLarge&) {
    throw Error("Download exceeded size cap");
} catch (const net::DownloadInterrupted& error) {
    throw Error("Download interrupted: {}", error.what());
} catch (const net::HttpError& error) {
    throw Error("HTTP request failed: {}", error.what());
}

}  // namespace

sync::response::MapDownloaded download_map_pk3(const MapDownload& download,
                                               const std::stop_token& stop) {
    check_filename(download.filename);
    check_url(download.url, download.allowed_hosts);
    const fs::path directory = choose_directory(candidate_directories(download));
    const fs::path target = directory / download.filename;
    const Error already_exists("{} already exists on server", download.filename);
    if (std::error_code ignored; exists(symlink_status(target, ignored))) throw already_exists;

    log::info("Downloading .pk3", {{"url", download.url}, {"dest", target.string()}});
    const fs::path temporary = directory / fmt::format(".qv-{}.part", random_text(12));
    TemporaryFile file = with_error_prefix("Cannot create " + temporary.string(),
                                           [&] { return TemporaryFile(temporary); });
    const std::uint64_t size = fetch(download, file, stop);
    with_error_prefix("Flush failed", [&] { file.finish(0644); });
    if (!with_error_prefix("Rename failed", [&] { return file.rename_if_absent(target); })) {
        throw already_exists;
    }
    log::info("Downloaded .pk3 into game server", {{"path", target.string()}, {"size", size}});
    return {repair_utf8(target.string()), size};
}

}  // namespace qv::gamefiles
