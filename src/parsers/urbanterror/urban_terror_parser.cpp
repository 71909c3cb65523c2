#include "parsers/urbanterror/urban_terror_parser.h"

#include <algorithm>
#include <initializer_list>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"

namespace qv {

namespace {

struct Placeholder {
    std::string_view name;
    std::string_view text;
};

// Fills the template in one pass, so that a placeholder inside a player's text stays what it is.
// The command ends at a line break, which is why no text may bring its own.
std::string fill(std::string_view command, std::initializer_list<Placeholder> placeholders) {
    std::string filled;
    while (!command.empty()) {
        const auto next = std::ranges::find_if(placeholders, [&](const Placeholder& placeholder) {
            return command.starts_with(placeholder.name);
        });
        if (next == placeholders.end()) {
            filled += command.front();
            command.remove_prefix(1);
        } else {
            filled += one_line(next->text);
            command.remove_prefix(next->name.size());
        }
    }
    return filled;
}

// What goes into a command unquoted must be what it claims to be.
std::string_view checked_slot(std::string_view cid) {
    if (!slot_number(cid)) throw Error("'{}' is no player slot", one_line(cid));
    return cid;
}

std::string_view checked_variable(std::string_view name) {
    const bool is_name = std::ranges::all_of(name, [](char c) {
        return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') ||
               c == '_';
    });
    if (name.empty() || !is_name) throw Error("'{}' is no server variable", one_line(name));
    return name;
}

// A variable is read by sending its bare name, and these names would be obeyed instead.
bool is_console_command(std::string_view name) {
    static constexpr std::string_view commands[] = {
        "quit",        "exit",       "killserver",      "restart",        "map_restart",
        "cyclemap",    "reload",     "shuffleteams",    "swapteams",      "pause",
        "veto",        "kickall",    "kickbots",        "disconnect",     "reconnect",
        "net_restart", "fs_restart", "vid_restart",     "snd_restart",    "crash",
        "error",       "freeze",     "startserverdemo", "stopserverdemo", "stoprecord",
        "clear",       "flushbans",  "heartbeat",       "cvar_restart",   "game_restart",
    };
    return std::ranges::any_of(commands, [&](std::string_view command) {
        return equal_ignoring_ascii_case(name, command);
    });
}

}  // namespace

UrbanTerrorParser::UrbanTerrorParser(const RconClient& rcon, const EventRegistry& events)
    : rcon_(rcon),
      commands_{.say = "say %(message)s",
                .message = "tell %(cid)s %(message)s",
                .kick = "clientkick %(cid)s",
                .ban = "banclient %(cid)s",
                .unban = "unbanuser %(name)s",
                .temp_ban = "clientkick %(cid)s",
                .set_cvar = "set %(name)s \"%(value)s\""},
      log_lines_(events) {}

std::string UrbanTerrorParser::get_map() const {
    const std::string reply = rcon_.send("g_mapname").text;
    return read_cvar_value(reply).value_or(std::string(trim(reply)));
}

std::vector<std::string> UrbanTerrorParser::get_player_list() const {
    std::vector<std::string> slots;
    for (StatusPlayer& player : get_status_players()) slots.push_back(std::move(player.slot));
    return slots;
}

void UrbanTerrorParser::say(std::string_view message) const {
    rcon_.send(fill(commands_.say, {{"%(message)s", message}}));
}

void UrbanTerrorParser::message(std::string_view cid, std::string_view message) const {
    rcon_.send(fill(commands_.message, {{"%(cid)s", checked_slot(cid)}, {"%(message)s", message}}));
}

void UrbanTerrorParser::kick(std::string_view cid, std::string_view reason) const {
    rcon_.send(fill(commands_.kick, {{"%(cid)s", checked_slot(cid)}}));
    log::info("Player kicked", {{"cid", cid}, {"reason", reason}});
}

void UrbanTerrorParser::ban(std::string_view cid, std::string_view reason) const {
    rcon_.send(fill(commands_.ban, {{"%(cid)s", checked_slot(cid)}}));
    log::info("Player banned", {{"cid", cid}, {"reason", reason}});
}

void UrbanTerrorParser::temp_ban(std::string_view cid, std::string_view reason,
                                 std::uint32_t minutes) const {
    rcon_.send(fill(commands_.temp_ban, {{"%(cid)s", checked_slot(cid)}}));
    log::info("Player temp-banned", {{"cid", cid}, {"reason", reason}, {"mins", minutes}});
}

void UrbanTerrorParser::unban(std::string_view name) const {
    rcon_.send(fill(commands_.unban, {{"%(name)s", name}}));
    log::info("Player unbanned", {{"name", name}});
}

std::string UrbanTerrorParser::get_cvar(std::string_view name) const {
    if (is_console_command(name)) throw Error("'{}' is a command, not a server variable", name);
    return rcon_.send(checked_variable(name)).text;
}

void UrbanTerrorParser::set_cvar(std::string_view name, std::string_view value) const {
    rcon_.send(
        fill(commands_.set_cvar, {{"%(name)s", checked_variable(name)}, {"%(value)s", value}}));
}

std::vector<StatusPlayer> UrbanTerrorParser::get_status_players() const {
    return read_status(rcon_.send("status").text);
}

PlayerInfo UrbanTerrorParser::dumpuser(std::string_view cid) const {
    return read_player_info(cid, rcon_.send(fmt::format("dumpuser {}", checked_slot(cid))).text);
}

}  // namespace qv
