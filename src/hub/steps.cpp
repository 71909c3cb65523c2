#include "hub/steps.h"

#include <algorithm>

#include "base/error.h"
#include "base/log.h"

namespace qv::hub {

bool all_ok(const Steps& steps) {
    return std::ranges::all_of(steps, &Step::ok);
}

Step daemon_reload_step() {
    try {
        host::daemon_reload();
        return {"daemon_reload", true, "daemon-reload ok"};
    } catch (const Error& error) {
        return {"daemon_reload", false, fmt::format("daemon-reload failed: {}", error.what())};
    }
}

Step remove_drop_in_step(std::string name, const host::DropIn& drop_in, std::string_view warning) {
    const std::string directory = drop_in.directory();
    try {
        drop_in.remove_directory();
        return {std::move(name), true, "Removed " + directory};
    } catch (const Error& error) {
        log::warn(warning, {{"error", error.what()}, {"dir", directory}});
        return {std::move(name), false,
                fmt::format("sudo rm -rf {} failed: {}", directory, error.what())};
    }
}

Step remove_directory_step(std::string name, const std::filesystem::path& directory,
                           std::string_view warning) {
    const std::string path = directory;
    std::error_code error;
    const std::uintmax_t removed = std::filesystem::remove_all(directory, error);
    if (error) {
        const std::string reason = system_error_text(error.value());
        log::warn(warning, {{"error", reason}, {"dir", path}});
        return {std::move(name), false, fmt::format("remove_dir_all {} failed: {}", path, reason)};
    }
    return {std::move(name), true, removed > 0 ? "Removed " + path : path + " already absent"};
}

}  // namespace qv::hub
