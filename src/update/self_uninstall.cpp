#include "update/self_uninstall.h"

#include <unistd.h>

#include <ranges>
#include <vector>

#include "base/error_prefix.h"
#include "base/file.h"
#include "base/log.h"
#include "base/process.h"
#include "base/shell.h"
#include "base/text.h"
#include "net/url.h"
#include "update/manifest.h"

namespace qv::update::self_uninstall {
namespace {

constexpr std::string_view log_path = "/tmp/qv-self-uninstall.log";
constexpr std::string_view installed_wrapper = "/usr/local/lib/quorvane/bin/systemd-run";
constexpr std::string_view service_suffix = ".service";

std::optional<std::string> own_unit() {
    try {
        return detect_unit_name(read_file("/proc/self/cgroup"));
    } catch (const Error& error) {
        log::debug("Cannot read the process's cgroup", {{"error", error.what()}});
        return std::nullopt;
    }
}

std::string script_arguments(const std::optional<std::string>& unit, bool all,
                             bool remove_gameserver) {
    if (!all && !unit) {
        throw Error(
            "Cannot detect systemd unit for this process and --all not set; refusing to "
            "self-uninstall");
    }
    const std::string scope =
        all ? "--all" : shell_quote(unit->substr(0, unit->size() - service_suffix.size()));
    return scope + (remove_gameserver ? " -y --remove-gameserver" : " -y");
}

struct Removal {
    std::optional<std::string> own_unit;
    std::string transient_unit;
    std::string script_url;
    std::string arguments;
};

ProcessResult sudo_systemd_run(const Removal& removal, std::vector<std::string> sudo) {
    const std::string command = shell_command(removal.script_url, removal.arguments);
    // systemd expands variables in arguments; "$$" stands for one dollar sign.
    sudo.insert(sudo.end(),
                {"systemd-run", "--no-block", "--collect", "--unit", removal.transient_unit,
                 "/bin/bash", "-c", replace_all(command, "$", "$$")});
    return run_process(sudo);
}

// The path of the systemd-run that sudo would run; nullopt when it would run none.
std::optional<std::string> permitted_program(const Removal& removal) try {
    const ProcessResult listed = sudo_systemd_run(removal, {"sudo", "-n", "-l"});
    if (listed.status != 0) return std::nullopt;
    return listed.output.substr(0, listed.output.find(' '));
} catch (const Error& error) {
    log::debug("Cannot run sudo", {{"error", error.what()}});
    return std::nullopt;
}

bool is_secure_source(const std::string& script_url) try {
    const net::Url url = net::parse_url(script_url);
    return url.scheme == "https" || (url.scheme == "http" && url.is_loopback());
} catch (const Error&) {
    return false;
}

Removal checked_removal(std::string_view base_url, bool all, bool remove_gameserver) {
    const std::optional<std::string> unit = own_unit();
    Removal removal{unit, fmt::format("qv-self-uninstall-{}.service", ::getpid()),
                    server_url(base_url, "uninstall-qv.sh"),
                    script_arguments(unit, all, remove_gameserver)};
    const auto program = permitted_program(removal);
    if (!is_secure_source(removal.script_url) && program != installed_wrapper) {
        throw Error("The uninstall script is run only from an https or loopback address");
    }
    if (unit && !program) {
        throw Error("The user of {} has no sudo rule for starting the uninstall script", *unit);
    }
    return removal;
}

bool run_as_transient_unit(const Removal& removal) {
    try {
        const ProcessResult result = sudo_systemd_run(removal, {"sudo", "-n"});
        if (result.status == 0) return true;
        log::warn("sudo systemd-run failed; falling back to nohup setsid",
                  {{"exit", result.status}});
    } catch (const Error& error) {
        log::warn("sudo systemd-run not available; falling back to nohup setsid",
                  {{"error", error.what()}});
    }
    return false;
}

void run_detached(const std::string& command) {
    with_error_prefix("nohup fallback failed", [&] {
        run_process({"/bin/sh", "-c",
                     fmt::format("nohup setsid bash -c {} < /dev/null > /dev/null 2>&1 &",
                                 shell_quote(command))});
    });
}

}  // namespace

void check(std::string_view base_url, bool all, bool remove_gameserver) {
    checked_removal(base_url, all, remove_gameserver);
}

std::string trigger(std::string_view base_url, bool all, bool remove_gameserver) {
    const Removal removal = checked_removal(base_url, all, remove_gameserver);
    const std::string& transient_unit = removal.transient_unit;
    if (run_as_transient_unit(removal)) {
        log::info("Self-uninstall transient unit dispatched", {{"unit", transient_unit}});
        return fmt::format("Self-uninstall scheduled as {0} (log: sudo journalctl -u {0})",
                           transient_unit);
    }
    if (const auto& unit = removal.own_unit) {
        throw Error("nohup fallback failed: systemd would kill the script together with {}", *unit);
    }
    if (!is_secure_source(removal.script_url)) {
        throw Error("The installed uninstall script did not start");
    }
    run_detached(shell_command(removal.script_url, removal.arguments, log_path));
    return fmt::format("Self-uninstall dispatched via fallback (log: {})", log_path);
}

std::string shell_command(std::string_view script_url, std::string_view arguments,
                          std::string_view log_file) {
    // The log lies in a world-writable directory, so it is used only if it is a regular file of the
    // calling user. curl exits with 22 on an HTTP error: the server has no checksum file.
    constexpr std::string_view text =
        "sleep 3; url={url}; log={log}; "
        "own() {{ find $log -maxdepth 0 -type f -links 1 -uid $EUID 2>/dev/null | grep -q .; }}; "
        "[ -z $log ] || {{ own || {{ rm -rf $log; (set -C; : >$log); }}; "
        "own && exec >>$log 2>&1; }}; "
        "dir=$(mktemp -d) && cd $dir || exit 1; "
        "trap 'rm -rf $dir' EXIT; "
        "get() {{ curl -fsSLg --proto-redir =https \"$url$1\" -o uninstall-qv.sh$1; }}; "
        "get || exit 1; "
        "get .sha256; "
        "case $? in "
        "0) echo $(head -c 64 uninstall-qv.sh.sha256) uninstall-qv.sh | sha256sum -c || exit 1;; "
        "22) ;; "
        "*) exit 1;; "
        "esac; "
        "bash uninstall-qv.sh {arguments}";
    return fmt::format(text, fmt::arg("url", shell_quote(script_url)),
                       fmt::arg("log", shell_quote(log_file)), fmt::arg("arguments", arguments));
}

std::optional<std::string> detect_unit_name(std::string_view cgroup) {
    for (const std::string_view line : lines(cgroup)) {
        const auto segments = split(line.substr(line.rfind(':') + 1), '/');
        for (const std::string_view segment : segments | std::views::reverse) {
            if (segment.ends_with(service_suffix)) return std::string(segment);
        }
    }
    return std::nullopt;
}

}  // namespace qv::update::self_uninstall
