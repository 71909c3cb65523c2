#include "update/manifest.h"

#include "base/build_id.h"
#include "base/error.h"
#include "base/log.h"
#include "base/time.h"
#include "net/http_client.h"
#include "record/json.h"

namespace qv::update {
namespace {

UpdateManifest fetch_manifest(std::string_view base_url, std::string_view channel,
                              const std::stop_token& stop) {
    const std::string url =
        server_url(base_url, fmt::format("{}/latest.json?_ts={}", channel, unix_seconds(now())));
    if (net::parse_url(url).host.ends_with(".invalid")) {
        throw Error("no update server is configured (set url in [update])");
    }
    const net::HttpClient client(
        {.redirects = 10, .headers = {"Cache-Control: no-cache", "Pragma: no-cache"}});
    const net::HttpResponse response = client.get(url, stop);
    if (!response.ok()) throw Error("Update server returned HTTP {}", response.status_text());
    return record::from_json<UpdateManifest>(response.body);
}

}  // namespace

std::optional<UpdateAvailable> check_for_update(std::string_view base_url, std::string_view channel,
                                                std::string_view current_build,
                                                const std::stop_token& stop) {
    UpdateManifest manifest = fetch_manifest(base_url, channel, stop);
    std::optional<PlatformBinary> target;
    for (const auto& [name, entry] : manifest.platforms.items()) {
        auto binary = record::from_value<PlatformBinary>(entry);
        if (name == platform) target = std::move(binary);
    }

    if (manifest.channel && *manifest.channel != channel) {
        log::warn("Update manifest channel mismatch — skipping",
                  {{"requested", channel}, {"got", *manifest.channel}});
        return std::nullopt;
    }
    if (manifest.build_hash == current_build) return std::nullopt;
    if (!target) {
        log::warn(fmt::format("Update available ({}) but no binary for this platform",
                              manifest.build_hash),
                  {{"platform", platform}});
        return std::nullopt;
    }
    return UpdateAvailable{std::move(manifest), *std::move(target)};
}

std::string server_url(std::string_view base_url, std::string_view path) {
    while (base_url.ends_with('/')) base_url.remove_suffix(1);
    return fmt::format("{}/{}", base_url, path);
}

}  // namespace qv::update
