#include "host/install_or_restore.h"

#include <optional>

#include "base/directory.h"
#include "base/error.h"
#include "base/file.h"
#include "host/game_units.h"
#include "host/install_layout.h"

namespace qv::host {
namespace {

namespace fs = std::filesystem;

struct SavedFile {
    fs::path path;
    std::string text;
    fs::perms mode;

    void restore() const {
        if (try_read_file(path) != text) replace_file(path, text, 0600);
        if (fs::status(path).permissions() != mode) fs::permissions(path, mode);
    }
};

// A unit without a process may also be about to be restarted.
bool is_stopped(const std::string& unit) {
    const std::string state = active_state(unit);
    return state == "inactive" || state == "failed";
}

struct SavedUnit {
    const std::string& unit;
    const DropIn& drop_in;
    std::optional<std::string> drop_in_text = drop_in.read();
    bool was_disabled = enabled_state(unit) == "disabled";
    bool was_stopped = is_stopped(unit);
    std::optional<std::uint32_t> pid = main_pid(unit);

    void restore() const {
        if (drop_in_text && drop_in.read() != drop_in_text) {
            drop_in.write(*drop_in_text);
            daemon_reload();
        }
        if (was_disabled && enabled_state(unit) == "enabled") systemctl("disable", unit);
        if (was_stopped) {
            if (!is_stopped(unit)) systemctl("stop", unit);
        } else if (main_pid(unit) != pid) {
            systemctl("restart", unit);
        }
    }
};

}  // namespace

void install_or_restore(const std::string& unit, const DropIn& drop_in,
                        const std::vector<fs::path>& files, const std::function<void()>& prepare,
                        const std::function<void()>& install) {
    std::vector<SavedFile> earlier_files;
    for (const fs::path& path : files) {
        if (auto text = try_read_file(path)) {
            earlier_files.push_back({path, *std::move(text), fs::status(path).permissions()});
        }
    }
    std::optional<SavedUnit> earlier_unit;
    const auto restore = [&] {
        for (const SavedFile& file : earlier_files) file.restore();
        if (earlier_unit) earlier_unit->restore();
    };
    try {
        prepare();
        earlier_unit.emplace(SavedUnit{unit, drop_in});
        install();
    } catch (const std::exception& failure) {
        try {
            restore();
        } catch (const std::exception& error) {
            throw Error("{}; restoring the earlier installation failed: {}", failure.what(),
                        error.what());
        }
        throw;
    }
}

void install_game_or_restore(const fs::path& unit_dir, std::string_view slug,
                             const fs::path& install_dir, const std::function<void()>& prepare,
                             const std::function<void()>& install) {
    // The owner's own copy of server.cfg, which write_game_config() would replace.
    std::vector<fs::path> files = {old_server_cfg_path(install_dir)};
    if (const auto executable = find_urt_binary(install_dir)) files.push_back(*executable);
    install_or_restore(game_unit(slug), game_drop_in(unit_dir, slug), files, prepare, [&] {
        const fs::path cfg = server_cfg_path(install_dir);
        const fs::path copy = old_server_cfg_path(install_dir);
        const auto text = try_read_file(cfg);
        const bool had_copy = path_exists(copy);
        try {
            install();
        } catch (const std::exception&) {
            // Unlike writing the text again, this works on a full disk.
            std::error_code ignored;
            if (!had_copy || try_read_file(cfg) != text) fs::rename(copy, cfg, ignored);
            throw;
        }
    });
}

}  // namespace qv::host
