#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "record/table.h"
#include "record/value.h"

namespace qv::update {

struct PlatformBinary {
    std::string url;
    std::string sha256;  // lower-case hexadecimal
    std::uint64_t size = 0;

    QV_RECORD(PlatformBinary,
              QV_FIELD(url),
              QV_FIELD(sha256),
              QV_FIELD(size));
};

// The document CHANNEL/latest.json on an update server.
struct UpdateManifest {
    std::optional<std::string> channel;
    std::string version;
    std::string build_hash;
    std::string git_commit;
    std::string released_at;
    Json platforms;  // a PlatformBinary under each platform name

    QV_RECORD(UpdateManifest,
              QV_FIELD(channel),
              QV_FIELD(version),
              QV_FIELD(build_hash),
              QV_FIELD(git_commit),
              QV_FIELD(released_at),
              QV_FIELD(platforms).object());
};

struct UpdateAvailable {
    UpdateManifest manifest;
    PlatformBinary target;  // for this platform
};

// The channel's build, if it differs from `current_build` (older builds count) and exists for this
// platform. Throws Error when the manifest cannot be fetched or read. A host under ".invalid" fails
// at once, without a DNS query.
std::optional<UpdateAvailable> check_for_update(std::string_view base_url, std::string_view channel,
                                                std::string_view current_build,
                                                const std::stop_token& stop = {});

// The address of a file on the update server.
std::string server_url(std::string_view base_url, std::string_view path);

}  // namespace qv::update
