#pragma once

#include <filesystem>
#include <string>

#include "config/config.h"

namespace qv::hub {

struct ClientConfigValues {
    std::string slug;
    std::string server_name;
    std::string master_url;
    UpdateSection hub_update;
    std::filesystem::path client_dir;
};

// The first "qv.toml" of a managed bot. It names no game server: the bot pulls that from the
// master. The bot runs the hub's executable, so it gets the hub's update address, channel and
// switch.
std::string render_client_toml(const ClientConfigValues& values);

}  // namespace qv::hub
