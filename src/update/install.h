#pragma once

#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/restart.h"
#include "update/manifest.h"

namespace qv::update {

class InstallError : public Error {
public:
    enum class Stage { Download, Apply };

    InstallError(Stage failed_stage, const std::string& message)
        : Error(message), stage(failed_stage) {}

    Stage stage;
};

// Downloads the build, verifies its digest, checks that it starts on this host, and replaces the
// executable with one rename, so the path always holds a complete program. Installations by other
// threads and processes are waited for; if the file already has the digest, nothing is downloaded.
// Throws InstallError, leaving the old executable and no temporary file.
void install_update(const PlatformBinary& target, const std::stop_token& stop = {},
                    const std::filesystem::path& executable = executable_path());

// Whether this process runs exactly that file, whatever build id its manifest claims.
bool is_running(const PlatformBinary& target);

// Executes the installed file in place of this process, once all critical sections have ended.
// Exits with status 1 if that fails.
[[noreturn]] void restart();

// install_update(), then restart() unless a stop has been requested. The outcome is logged, in
// messages that begin with `label`.
void install_and_restart(const PlatformBinary& target, std::string_view label,
                         const std::stop_token& stop);

}  // namespace qv::update
