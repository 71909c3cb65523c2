#include "rcon/changes.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <string>

#include "base/text.h"

namespace qv::rcon {

RefusedError::RefusedError(std::string_view reply)
    : Error("The game server refused: {}", fmt::join(words(reply), " ")) {}

void change_map(const RconClient& client, std::string_view map) {
    const std::string reply = client.send(fmt::format("map {}", map)).text;
    // Only the start counts: the output of a map load can contain the players' names.
    for (const char* refusal : {"No map found matching", "Multiple maps found"}) {
        if (trim(reply).starts_with(refusal)) throw RefusedError(reply);
    }
}

void set_variable(const RconClient& client, std::string_view name, std::string_view value) {
    const std::string reply = client.send(fmt::format("set {} \"{}\"", name, value)).text;
    for (const char* protection : {"read only", "write protected", "cheat protected"}) {
        if (contains_ignoring_case(reply, fmt::format("{} is {}.", name, protection))) {
            throw RefusedError(reply);
        }
    }
}

}  // namespace qv::rcon
