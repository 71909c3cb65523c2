#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// The text of every drop-in that is written as root. The `tee` wrapper in packaging/ accepts only
// these line forms. The render functions validate all their inputs and throw Error.
namespace qv::host {

struct UrtExecParams {
    std::uint16_t port = 0;
    std::string net_ip = {};  // blank or "0.0.0.0": all addresses
    std::vector<std::string> extra_args = {};
};

enum class DropInAuthor { Wizard, Hub };

// "override.conf" of a game server. It runs as `USER`, or as "nobody" when that is unset or empty.
std::string render_game_drop_in(DropInAuthor author, std::string_view slug,
                                const std::filesystem::path& install_dir,
                                const std::filesystem::path& executable, const UrtExecParams& exec);

// Whether a game server's drop-in names another user than render_game_drop_in() would.
bool names_another_user(std::string_view game_drop_in);

// "install.conf" of a bot that a hub manages. It runs as `USER`, or as the user of this process,
// and may write to its directory and to `HOME`.
std::string render_client_drop_in(const std::filesystem::path& client_dir);

}  // namespace qv::host
