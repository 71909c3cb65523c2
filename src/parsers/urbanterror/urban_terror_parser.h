#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/game_parser.h"
#include "parsers/urbanterror/log_line.h"
#include "parsers/urbanterror/replies.h"
#include "rcon/rcon_client.h"

namespace qv {

// Urban Terror 4.3. The client and the registry must outlive the parser.
class UrbanTerrorParser : public GameParser {
public:
    UrbanTerrorParser(const RconClient& rcon, const EventRegistry& events);

    std::string_view game_name() const override { return "iourt43"; }
    const GameCommands& commands() const override { return commands_; }
    ParsedAction parse_line(const LogLine& line) const override { return log_lines_.read(line); }

    std::string get_map() const override;
    std::vector<std::string> get_player_list() const override;
    Presence confirm_player(const Client& player, SendOptions options = {}) const override;
    void say(std::string_view message, SendOptions options = {}) const override;
    void message(std::string_view cid, std::string_view message,
                 SendOptions options = {}) const override;
    Delivery kick(std::string_view cid, std::string_view reason,
                  SendOptions options = {}) const override;
    void ban(std::string_view cid, std::string_view reason,
             SendOptions options = {}) const override;
    Delivery temp_ban(std::string_view cid, std::string_view reason, std::uint32_t minutes,
                      SendOptions options = {}) const override;
    void unban(std::string_view name, SendOptions options = {}) const override;
    std::string get_cvar(std::string_view name, SendOptions options = {}) const override;
    void set_cvar(std::string_view name, std::string_view value,
                  SendOptions options = {}) const override;

    // Empty when the server stayed silent.
    std::vector<StatusPlayer> get_status_players() const;
    // Only `cid` is set when the server stayed silent or the slot is empty.
    PlayerInfo dumpuser(std::string_view cid) const;

private:
    const RconClient& rcon_;
    GameCommands commands_;
    LogLineReader log_lines_;
};

}  // namespace qv
