#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Every command that bots and hubs run against systemd. Those marked "sudo" run as `sudo -n ...`
// and must match the sudoers rules in packaging/.
//
// All functions throw Error for an invalid unit name before they run anything. A command that
// changes something throws Error "sudo {command} failed: {standard error}" when it fails.
namespace qv::host {

// "{base}@{slug}.service". Throws Error for an invalid slug.
std::string instance_unit(std::string_view base, std::string_view slug);

// sudo systemctl VERB UNIT, where VERB is start, stop, restart, enable or disable.
void systemctl(std::string_view verb, const std::string& unit);
// sudo systemctl VERB --now UNIT, where VERB is enable or disable.
void systemctl_now(std::string_view verb, const std::string& unit);
// sudo systemctl daemon-reload
void daemon_reload();

// One file in the drop-in directory of a unit.
class DropIn {
public:
    DropIn(const std::filesystem::path& unit_dir, const std::string& unit, std::string_view name);

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path directory() const { return path_.parent_path(); }

    // Nothing when the file is missing or unreadable.
    std::optional<std::string> read() const;

    // sudo install -d -m 0755 DIRECTORY
    void create_directory() const;
    // sudo tee PATH
    void write(std::string_view text) const;
    // sudo rm -rf DIRECTORY
    void remove_directory() const;

private:
    std::filesystem::path path_;
};

struct UnitStatus {
    bool active = false;
    bool enabled = false;
    std::string excerpt;  // the first 20 lines of the status text, or why there is none
};

// sudo systemctl status UNIT --no-pager --lines=10
// sudo systemctl is-active UNIT
// sudo systemctl is-enabled UNIT
UnitStatus unit_status(const std::string& unit);

// What `systemctl is-active` prints; "unknown" when it cannot be run or takes more than 10 s.
std::string active_state(const std::string& unit);
// The same for `systemctl is-enabled`.
std::string enabled_state(const std::string& unit);
// Nothing when the unit has no process or systemctl cannot be run.
std::optional<std::uint32_t> main_pid(const std::string& unit);
// For a unit that has just been started: systemd reports only that its program could be executed.
// Throws Error unless the same process still runs after `period`.
void require_running(const std::string& unit, std::chrono::nanoseconds period);
// The last lines of the unit's journal. Throws Error when journalctl cannot be started.
std::string journal_tail(const std::string& unit, std::uint32_t line_count);

}  // namespace qv::host
