#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "support/environment.h"
#include "support/temp_dir.h"

namespace qv::test {

// Writes a script that takes the place of a system command on the PATH. Throws Error if it cannot
// be executed, because the search would then go on to the real command.
void write_fake_command(const std::filesystem::path& path, std::string_view script);

// Puts `sudo`, `systemctl` and `journalctl` scripts first on the PATH of this process and its
// children, and sets USER to "qv". They give the answers of systemd 252 and write only below
// unit_dir(), which also stands in for /etc/systemd/system. The game's template unit is installed.
// `sudo systemd-run` succeeds and runs nothing. A game server with "exits" in its server.cfg ends
// right after each start and waits for the next one.
class FakeSystemd {
public:
    FakeSystemd();

    std::filesystem::path unit_dir() const { return directory_ / "units"; }

    // The command lines given to sudo since the last call, without "-n" and with "UNITS" in place
    // of the unit directory.
    std::vector<std::string> take_sudo_commands() const;
    // From now on sudo refuses command lines that contain the text.
    void refuse(std::string_view text) const;

    bool is_active(const std::string& unit) const;
    // 0 stands for a process that has ended and is about to be restarted.
    void set_main_pid(const std::string& unit, std::int64_t pid) const;

private:
    TempDir directory_;
    ScopedEnvironment path_;
    ScopedEnvironment user_{"USER", "qv"};
};

}  // namespace qv::test
