#include "host/systemd.h"

#include <algorithm>
#include <chrono>
#include <vector>

#include "base/error_prefix.h"
#include "base/file.h"
#include "base/process.h"
#include "base/text.h"
#include "base/thread.h"
#include "host/validation.h"

namespace qv::host {
namespace {

using namespace std::chrono_literals;
using Arguments = std::vector<std::string>;

// Longer than systemd's own default limits for stopping and then starting a unit.
constexpr auto sudo_timeout = 5min;
constexpr auto query_timeout = 10s;

ProcessResult spawn_sudo(Arguments arguments, std::string_view input = {}) {
    arguments.insert(arguments.begin(), {"sudo", "-n"});
    return run_process(arguments, {.input = std::string(input), .timeout = sudo_timeout});
}

std::string failure_reason(const ProcessResult& result) {
    return result.timed_out ? "timed out" : repair_utf8(trim(result.errors));
}

void run_sudo(const Arguments& arguments) {
    const ProcessResult result =
        with_error_prefix("Failed to spawn sudo", [&] { return spawn_sudo(arguments); });
    if (result.status != 0) {
        throw Error("sudo {} failed: {}", join(arguments, " "), failure_reason(result));
    }
}

std::string first_lines(std::string_view text, std::size_t count) {
    std::vector<std::string_view> all = lines(text);
    all.resize(std::min(all.size(), count));
    return repair_utf8(join({all.begin(), all.end()}, "\n"));
}

// What `systemctl is-active` or `is-enabled` prints.
std::string query_state(const std::string& verb, const std::string& unit) {
    validate_unit_name(unit);
    try {
        const auto result = run_process({"systemctl", verb, unit}, {.timeout = query_timeout});
        return result.timed_out ? "unknown" : repair_utf8(trim(result.output));
    } catch (const Error&) {
        return "unknown";
    }
}

}  // namespace

std::string instance_unit(std::string_view base, std::string_view slug) {
    validate_slug(slug);
    return fmt::format("{}@{}.service", base, slug);
}

void systemctl(std::string_view verb, const std::string& unit) {
    validate_unit_name(unit);
    run_sudo({"systemctl", std::string(verb), unit});
}

void systemctl_now(std::string_view verb, const std::string& unit) {
    validate_unit_name(unit);
    run_sudo({"systemctl", std::string(verb), "--now", unit});
}

void daemon_reload() {
    run_sudo({"systemctl", "daemon-reload"});
}

DropIn::DropIn(const std::filesystem::path& unit_dir, const std::string& unit,
               std::string_view name)
    : path_(unit_dir / (unit + ".d") / name) {
    validate_unit_name(unit);
}

std::optional<std::string> DropIn::read() const {
    return try_read_file(path_);
}

void DropIn::create_directory() const {
    run_sudo({"install", "-d", "-m", "0755", directory()});
}

void DropIn::write(std::string_view text) const {
    const ProcessResult result = with_error_prefix(
        "Failed to spawn sudo tee", [&] { return spawn_sudo({"tee", path_}, text); });
    if (result.status != 0) {
        throw Error("sudo tee {} failed: {}. Is the QV sudoers drop-in installed?", path_.string(),
                    failure_reason(result));
    }
}

void DropIn::remove_directory() const {
    run_sudo({"rm", "-rf", directory()});
}

UnitStatus unit_status(const std::string& unit) {
    validate_unit_name(unit);
    UnitStatus status;
    try {
        const auto text = spawn_sudo({"systemctl", "status", unit, "--no-pager", "--lines=10"});
        status.excerpt = first_lines(text.output.empty() ? text.errors : text.output, 20);
        status.active = trim(spawn_sudo({"systemctl", "is-active", unit}).output) == "active";
        const std::string state(trim(spawn_sudo({"systemctl", "is-enabled", unit}).output));
        status.enabled = state == "enabled" || state == "enabled-runtime" || state == "static" ||
                         state == "alias";
    } catch (const Error& error) {
        status.excerpt = fmt::format("(status unavailable: {})", error.what());
    }
    return status;
}

std::string active_state(const std::string& unit) {
    return query_state("is-active", unit);
}

std::string enabled_state(const std::string& unit) {
    return query_state("is-enabled", unit);
}

std::optional<std::uint32_t> main_pid(const std::string& unit) {
    validate_unit_name(unit);
    try {
        const auto result = run_process({"systemctl", "show", "-p", "MainPID", "--value", unit},
                                        {.timeout = query_timeout});
        const auto pid = parse_number<std::uint32_t>(trim(result.output));
        return result.status == 0 && pid > 0u ? pid : std::nullopt;
    } catch (const Error&) {
        return std::nullopt;
    }
}

void require_running(const std::string& unit, std::chrono::nanoseconds period) {
    const auto pid = main_pid(unit);
    sleep_for(period, {});
    if (!pid || main_pid(unit) != pid) {
        throw Error("{0} exited right after its start. 'sudo journalctl -u {0}' shows its output.",
                    unit);
    }
}

std::string journal_tail(const std::string& unit, std::uint32_t line_count) {
    validate_unit_name(unit);
    const auto result = run_process({"journalctl", "-u", unit, "-n", std::to_string(line_count),
                                     "--no-pager", "--output=short-iso"});
    return repair_utf8(result.output);
}

}  // namespace qv::host
