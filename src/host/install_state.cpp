#include "host/install_state.h"

#include "base/directory.h"
#include "base/error.h"
#include "base/file.h"
#include "host/install_layout.h"
#include "record/json.h"

namespace qv::host {

namespace fs = std::filesystem;

fs::path install_state_path(const fs::path& client_dir) {
    return client_dir / "state/urt-install.json";
}

sync::UrtInstallState configured_install_state(std::string slug, const fs::path& install_dir,
                                               std::uint16_t port,
                                               std::optional<std::string> service_name) {
    sync::UrtInstallState state;
    state.slug = std::move(slug);
    state.files_present = true;
    state.install_path = install_dir;
    state.configured = true;
    state.service_name = std::move(service_name);
    state.port = port;
    state.server_cfg_path = server_cfg_path(install_dir);
    state.game_log = game_log_path(install_dir);
    return state;
}

std::optional<sync::UrtInstallState> read_install_state(const fs::path& path) {
    try {
        return record::from_json<sync::UrtInstallState>(read_file(path));
    } catch (const Error&) {
        return std::nullopt;
    }
}

void write_install_state(const fs::path& path, const sync::UrtInstallState& state) {
    create_directory_tree(path.parent_path());
    replace_private_file(path, record::to_indented_json(state));
}

}  // namespace qv::host
