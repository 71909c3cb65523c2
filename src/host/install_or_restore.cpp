#include "host/install_or_restore.h"

#include <map>
#include <optional>

#include "base/error.h"
#include "base/file.h"
#include "host/game_units.h"
#include "host/install_layout.h"

namespace qv::host {

namespace fs = std::filesystem;

void install_or_restore(const std::string& unit, const DropIn& drop_in,
                        const std::vector<fs::path>& files, const std::function<void()>& install) {
    std::map<fs::path, std::string> earlier;
    for (const fs::path& path : files) {
        if (auto text = try_read_file(path)) earlier[path] = *std::move(text);
    }
    const auto earlier_drop_in = drop_in.read();
    const auto earlier_pid = main_pid(unit);
    const auto restore = [&] {
        for (const auto& [path, text] : earlier) {
            if (try_read_file(path) != text) replace_file(path, text, 0600);
        }
        if (!earlier_drop_in) return;
        if (drop_in.read() != earlier_drop_in) {
            drop_in.write(*earlier_drop_in);
            daemon_reload();
        }
        if (main_pid(unit) != earlier_pid) systemctl("restart", unit);
    };
    try {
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
                             const fs::path& install_dir, const std::function<void()>& install) {
    std::vector<fs::path> files = {server_cfg_path(install_dir)};
    if (const auto executable = find_urt_binary(install_dir)) files.push_back(*executable);
    install_or_restore(game_unit(slug), game_drop_in(unit_dir, slug), files, install);
}

}  // namespace qv::host
