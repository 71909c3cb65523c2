#pragma once

#include <filesystem>
#include <string>

namespace qv::hub {

struct ClientConfigValues {
    std::string slug;
    std::string server_name;
    std::string master_url;
    std::string update_url;
    std::filesystem::path client_dir;
};

// The first "qv.toml" of a managed bot. It names no game server: the bot pulls that from the
// master.
std::string render_client_toml(const ClientConfigValues& values);

}  // namespace qv::hub
