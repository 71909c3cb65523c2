#include "host/game_units.h"

#include "base/directory.h"
#include "base/error.h"
#include "base/file.h"
#include "base/text.h"
#include "host/install_layout.h"

namespace qv::host {
namespace {

constexpr std::string_view drop_in_name = "override.conf";

std::optional<std::string_view> slug_of_directory(std::string_view name) {
    constexpr std::string_view prefix = "urt@";
    constexpr std::string_view suffix = ".service.d";
    if (!name.starts_with(prefix) || !name.ends_with(suffix)) return std::nullopt;
    name.remove_prefix(prefix.size());
    name.remove_suffix(suffix.size());
    if (name.empty() || !is_utf8(name)) return std::nullopt;
    return name;
}

SiblingInstance parse_drop_in(std::string_view slug, std::string_view text) {
    constexpr std::string_view directory_key = "WorkingDirectory=";
    constexpr std::string_view port_key = "Environment=URT_PORT=";
    constexpr std::string_view port_argument = "+set net_port ";

    SiblingInstance instance{std::string(slug)};
    for (std::string_view line : lines(text)) {
        line = trim(line);
        if (line.starts_with(directory_key)) {
            const auto directory = trim(line.substr(directory_key.size()));
            instance.working_dir = canonical_or_unchanged(directory).native();
        } else if (line.starts_with(port_key)) {
            instance.port = parse_number<std::uint16_t>(trim(line.substr(port_key.size())));
        } else if (const auto at = line.find(port_argument); !instance.port && at != line.npos) {
            // The line is trimmed, so a word follows the blank.
            const auto rest = words(line.substr(at + port_argument.size()));
            instance.port = parse_number<std::uint16_t>(rest.front());
        }
    }
    return instance;
}

}  // namespace

std::string game_unit(std::string_view slug) {
    return instance_unit("urt", slug);
}

DropIn game_drop_in(const std::filesystem::path& unit_dir, std::string_view slug) {
    return {unit_dir, game_unit(slug), drop_in_name};
}

bool has_game_template(const std::filesystem::path& unit_dir) {
    return path_exists(unit_dir / "urt@.service");
}

std::string register_game_unit(DropInAuthor author, const std::filesystem::path& unit_dir,
                               std::string_view slug, const std::filesystem::path& install_dir,
                               std::uint16_t port) {
    const std::filesystem::path executable = require_urt_binary(install_dir);
    const std::string text = render_game_drop_in(author, slug, install_dir, executable, {port});
    make_executable(executable);  // the operator may have unpacked the game
    const DropIn drop_in = game_drop_in(unit_dir, slug);
    drop_in.create_directory();
    drop_in.write(text);
    daemon_reload();
    const std::string unit = game_unit(slug);
    systemctl("enable", unit);
    return unit;
}

void require_stopped(const std::filesystem::path& unit_dir, std::string_view slug) {
    if (names_another_user(game_drop_in(unit_dir, slug).read().value_or(""))) return;
    const std::string unit = game_unit(slug);
    const std::string state = active_state(unit);
    const bool is_running = state == "active" || state == "activating";
    if (!is_running && enabled_state(unit) != "enabled") return;
    throw Error(
        "{0} is running or starts with the host. Stop it and disable its autostart first, on the "
        "bot's page under Settings > Game server or with 'sudo systemctl disable --now {0}' on its "
        "host.",
        unit);
}

std::vector<SiblingInstance> scan_sibling_urt_instances(const std::filesystem::path& unit_dir) {
    std::vector<SiblingInstance> instances;
    for (const std::string& name : subdirectory_names(unit_dir)) {
        const auto slug = slug_of_directory(name);
        if (!slug) continue;
        if (const auto text = try_read_file(unit_dir / name / drop_in_name)) {
            instances.push_back(parse_drop_in(*slug, *text));
        }
    }
    return instances;
}

}  // namespace qv::host
