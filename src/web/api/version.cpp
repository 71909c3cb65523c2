#include <optional>

#include "base/build_id.h"
#include "base/log.h"
#include "update/install.h"
#include "web/route.h"

namespace qv::web {
namespace {

std::optional<update::UpdateAvailable> check_server(const Call& call) {
    const UpdateSection& settings = call.app.config.update;
    return update::check_for_update(settings.url, settings.channel, build_hash(),
                                    call.request.stop);
}

std::string check_failure_text(const Error& error) {
    return fmt::format("Update check failed: {}", error.what());
}

Response get_version(const Call& call) {
    return json({{"version", version()},
                 {"build_hash", build_hash()},
                 {"git_commit", git_commit()},
                 {"build_timestamp", build_timestamp()},
                 {"platform", platform},
                 {"channel", call.app.config.update.channel}});
}

Response check_update(const Call& call) {
    Json result = {{"current_version", version()}, {"current_build_hash", build_hash()}};
    try {
        const auto update = check_server(call);
        result["update_available"] = update.has_value();
        if (update) {
            result.update({{"latest_version", update->manifest.version},
                           {"latest_build_hash", update->manifest.build_hash},
                           {"latest_git_commit", update->manifest.git_commit},
                           {"released_at", update->manifest.released_at},
                           {"download_size", update->target.size}});
        }
        return json(result);
    } catch (const Error& error) {
        log::warn("Update check failed", {{"error", error.what()}});
        result["error"] = check_failure_text(error);
        return json(result, 502);
    }
}

void install(const update::PlatformBinary& target, const std::stop_token& stop) {
    try {
        update::install_update(target, stop);
    } catch (const update::InstallError& error) {
        if (error.stage == update::InstallError::Stage::Download) {
            log::error("Failed to download update", {{"error", error.what()}});
            throw Failure(500, "Download failed: {}", error.what());
        }
        log::error("Failed to apply update", {{"error", error.what()}});
        throw Failure(500, "Failed to apply update: {}", error.what());
    }
}

Response apply_latest_update(const Call& call) {
    std::optional<update::UpdateAvailable> update;
    try {
        update = check_server(call);
    } catch (const Error& error) {
        throw Failure(502, check_failure_text(error));
    }
    if (!update) {
        return json({{"status", "up_to_date"}, {"message", "Already running the latest version."}});
    }
    const update::UpdateManifest& release = update->manifest;
    log::info(
        "Admin triggered update via dashboard",
        {{"admin", call.claims.sub}, {"version", release.version}, {"build", release.build_hash}});
    install(update->target, call.request.stop);
    call.audit("update_applied", "Updated from {} to {} ({})", build_hash(), release.build_hash,
               release.version);
    log::info("Update applied successfully, restart required");
    return json({{"status", "applied"},
                 {"message", fmt::format("Updated to {} ({}). Restart the bot to activate.",
                                         release.version, release.build_hash)},
                 {"new_version", release.version},
                 {"new_build_hash", release.build_hash}});
}

}  // namespace

RouteTable version_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/version", Anyone, get_version, "The running build"},
        {"POST", "/version/check", AdminOnly, check_update, "Ask the update server for its build"},
        {"POST", "/version/update", AdminOnly, apply_latest_update,
         "Install the offered build; it runs after the next restart"},
    };
    return routes;
}

}  // namespace qv::web
