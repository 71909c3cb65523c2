#include "gamefiles/paths.h"

#include <algorithm>
#include <cerrno>
#include <climits>

#include "base/error.h"
#include "base/file.h"
#include "base/text.h"
#include "core/bot_context.h"
#include "rcon/variables.h"

namespace qv::gamefiles {
namespace {

namespace fs = std::filesystem;

constexpr int max_links = 40;

bool has_nul(const fs::path& path) {
    return path.native().find('\0') != std::string::npos;
}

// std::filesystem::weakly_canonical() would leave a link to a missing file unresolved, and would
// fold "missing/../link" into an unresolved "link".
fs::path resolve_missing(const fs::path& path, int& links_left) {
    std::error_code error;
    fs::path resolved = fs::canonical(path, error);
    if (!error) return resolved;
    if (error.value() != ENOENT || !path.has_relative_path() || path.filename() == "..") {
        throw Error(system_error_text(error.value()));
    }

    const fs::path parent = resolve_missing(path.parent_path(), links_left);
    if (path.filename().empty() || path.filename() == ".") return parent;
    resolved = parent / path.filename();
    const fs::path target = fs::read_symlink(resolved, error);
    if (error) return resolved;
    if (--links_left < 0) throw Error(system_error_text(ELOOP));
    return resolve_missing(parent / target, links_left);
}

}  // namespace

void reject_nul(const fs::path& path) {
    if (has_nul(path)) throw Error(system_error_text(EINVAL));
}

fs::path resolve_path(const fs::path& path) {
    reject_nul(path);
    std::error_code error;
    fs::path resolved = fs::canonical(path, error);
    if (error) throw Error(system_error_text(error.value()));
    return resolved;
}

fs::path resolve_target(const fs::path& path) {
    reject_nul(path);
    if (path.native().size() >= PATH_MAX) throw Error(system_error_text(ENAMETOOLONG));
    int links_left = max_links;
    return resolve_missing(path.is_absolute() ? path : resolve_path(".") / path, links_left);
}

bool is_within(const fs::path& path, const fs::path& directory) {
    try {
        const fs::path outer = resolve_target(directory);
        const fs::path inner = resolve_target(path);
        return std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end()).first ==
               outer.end();
    } catch (const Error&) {
        return false;
    }
}

bool has_cfg_extension(const fs::path& path) {
    return path.extension() == ".cfg" && !has_nul(path);
}

std::optional<fs::path> game_dir_from_log(const std::optional<std::string>& game_log) {
    const fs::path log = expand_home(game_log.value_or(""));
    if (!log.has_relative_path()) return std::nullopt;
    return log.parent_path();
}

std::optional<fs::path> game_dir_from_cvar(const BotContext& bot, std::string_view name) try {
    const std::string reply = bot.get_cvar(name);
    const std::string value = read_cvar_value(reply).value_or("");
    const std::string_view base = trim(value);
    if (base.empty()) return std::nullopt;
    return fs::path(base) / "q3ut4";
} catch (const Error&) {
    return std::nullopt;
}

}  // namespace qv::gamefiles
