#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/drop_in_text.h"
#include "host/systemd.h"

// Game servers as instances of the template unit "urt@.service".
namespace qv::host {

// Both throw Error for an invalid slug.
std::string game_unit(std::string_view slug);
DropIn game_drop_in(const std::filesystem::path& unit_dir, std::string_view slug);

// Whether `install-qv.sh` has installed the template unit.
bool has_game_template(const std::filesystem::path& unit_dir);

// Writes the instance's drop-in, reloads systemd and enables the unit without starting it. Returns
// the unit's name. Throws Error at the first step that fails; nothing is undone.
std::string register_game_unit(DropInAuthor author, const std::filesystem::path& unit_dir,
                               std::string_view slug, const std::filesystem::path& install_dir,
                               std::uint16_t port);

// For an installation that leaves the unit as it is. Throws Error if it runs a game server of this
// user, now or after the host's next start: that would keep its earlier settings.
void require_stopped(const std::filesystem::path& unit_dir, std::string_view slug);

// A registered game server, as its drop-in describes it.
struct SiblingInstance {
    std::string slug;
    std::optional<std::string> working_dir = {};  // as canonical_or_unchanged() returns it
    std::optional<std::uint16_t> port = {};
};

// Whatever cannot be read is skipped.
std::vector<SiblingInstance> scan_sibling_urt_instances(const std::filesystem::path& unit_dir);

}  // namespace qv::host
