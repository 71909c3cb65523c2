#include "gamefiles/installed_maps.h"

#include "base/error.h"
#include "parsers/urbanterror/replies.h"

namespace qv::gamefiles {

std::vector<std::string> list_installed_maps(const RconClient& rcon) try {
    const RconReply reply = rcon.send("fdir *.bsp");
    if (!reply.answered) throw Error("no reply from the game server");
    return read_map_names(reply.text);
} catch (const Error& error) {
    throw Error("RCON fdir failed: {}", error.what());
}

}  // namespace qv::gamefiles
