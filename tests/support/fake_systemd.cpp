#include "support/fake_systemd.h"

#include <fmt/format.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "base/directory.h"
#include "base/error.h"
#include "base/file.h"
#include "base/text.h"

namespace qv::test {
namespace {

constexpr std::string_view sudo_script = R"sh(#!/bin/bash
root=${0%/bin/*}
[[ $1 == -n ]] || exit 2
shift
set -- "${@/#\/etc\/systemd\/system/$root/units}"
echo "$*" >>"$root/sudo.log"
if [[ -e $root/refused && $* == *"$(<"$root/refused")"* ]]; then
    echo "sudo: a password is required" >&2
    exit 1
fi
if [[ $1 == -l ]]; then echo "/usr/bin/${*:2}"; fi
[[ $1 != -l && $1 != systemd-run ]] || exit 0
[[ $1 == systemctl || (${!#} == "$root"/units/?* && ${!#} != *..*) ]] || exit 2
exec "$@"
)sh";

constexpr std::string_view systemctl_script = R"sh(#!/bin/bash
root=${0%/bin/*}
verb=$1
unit=${!#}
[[ $verb == status ]] && unit=$2
state=$root/state/$unit

fail() {
    echo "$2" >&2
    exit "$1"
}
has_drop_in() { compgen -G "$root/units/$unit.d/*.conf" >/dev/null; }
start() {
    has_drop_in || fail 1 "Failed to start $unit: Unit $unit has a bad unit file setting."
    local directory pid=$$
    directory=$(sed -n s/^WorkingDirectory=//p "$root/units/$unit.d"/*.conf)
    if grep -qs exits "$directory/q3ut4/server.cfg"; then pid=0; fi
    echo $pid >"$state.pid"
}

case $verb in
    start) [[ -s $state.pid ]] || start ;;
    restart) start ;;
    stop)
        has_drop_in || fail 5 "Failed to stop $unit: Unit $unit not loaded."
        rm -f "$state.pid"
        ;;
    enable)
        touch "$state.enabled"
        if [[ $2 == --now && ! -s $state.pid ]]; then start; fi
        ;;
    disable)
        if [[ $unit == urt@* && ! -e $root/units/urt@.service ]]; then
            fail 1 "Failed to disable unit: Unit file $unit does not exist."
        fi
        rm -f "$state.enabled"
        if [[ $2 == --now ]]; then rm -f "$state.pid"; fi
        ;;
    is-active)
        case $(cat "$state.pid" 2>/dev/null) in
            "") echo inactive ;;
            0) echo activating ;;
            *) echo active && exit ;;
        esac
        exit 3
        ;;
    is-enabled) if [[ -e $state.enabled ]]; then echo enabled; else echo disabled; exit 1; fi ;;
    show) cat "$state.pid" 2>/dev/null || echo 0 ;;
    status) seq -f "status line %g" 30 ;;
    daemon-reload) ;;
    *) fail 1 "Unknown command verb $verb." ;;
esac
)sh";

}  // namespace

void write_fake_command(const std::filesystem::path& path, std::string_view script) {
    replace_file(path, script, 0755);
    if (::access(path.c_str(), X_OK) != 0)
        throw Error("{}: {}", path.string(), system_error_text(errno));
}

FakeSystemd::FakeSystemd()
    : path_("PATH", (directory_ / "bin").string() + ':' + std::getenv("PATH")) {
    for (const char* name : {"bin", "state", "units"}) create_directory_tree(directory_ / name);
    write_fake_command(directory_ / "bin/sudo", sudo_script);
    write_fake_command(directory_ / "bin/systemctl", systemctl_script);
    write_fake_command(directory_ / "bin/journalctl", "#!/bin/sh\necho \"journal: $*\"\n");
    replace_file(unit_dir() / "urt@.service", "");
}

std::vector<std::string> FakeSystemd::take_sudo_commands() const {
    const std::string log = replace_all(try_read_file(directory_ / "sudo.log").value_or(""),
                                        unit_dir().native(), "UNITS");
    std::filesystem::remove(directory_ / "sudo.log");
    const auto commands = lines(log);
    return {commands.begin(), commands.end()};
}

void FakeSystemd::refuse(std::string_view text) const {
    replace_file(directory_ / "refused", text);
}

bool FakeSystemd::is_active(const std::string& unit) const {
    return try_read_file(directory_ / "state" / (unit + ".pid")).value_or("0\n") != "0\n";
}

void FakeSystemd::set_main_pid(const std::string& unit, std::int64_t pid) const {
    replace_file(directory_ / "state" / (unit + ".pid"), fmt::format("{}\n", pid));
}

}  // namespace qv::test
