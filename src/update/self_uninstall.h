#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace qv::update::self_uninstall {

// Starts the update server's uninstall-qv.sh in the background, for the whole installation (`all`)
// or for this process's own unit, and returns a text that says how. The script's outcome is not
// known here. Throws Error when check() does, or when the script cannot be started.
//
// On a host set up by install-qv.sh, sudo runs packaging/wrappers/systemd-run, which takes only the
// script's arguments from the command and passes them to the installed copy of the script. Nothing
// is downloaded there, so any address is accepted.
std::string trigger(std::string_view base_url, bool all, bool remove_gameserver);

// Throws Error when trigger() would refuse, and starts nothing. It refuses to download from a
// server that is neither https nor loopback, and to run inside a service that may not use sudo.
void check(std::string_view base_url, bool all, bool remove_gameserver);

// The bash text that downloads the script into a private directory, verifies it against the
// server's checksum file if there is one, and runs it. `arguments` must be quoted already. Without
// `log_file` the output is not redirected.
std::string shell_command(std::string_view script_url, std::string_view arguments,
                          std::string_view log_file = {});

// The service unit named in the content of /proc/self/cgroup.
std::optional<std::string> detect_unit_name(std::string_view cgroup);

}  // namespace qv::update::self_uninstall
