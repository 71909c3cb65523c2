#include "parsers/urbanterror/urban_terror_parser.h"

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <utility>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "core/chat_lines.h"
#include "rcon/variables.h"

namespace qv {

namespace {

struct Placeholder {
    std::string_view name;
    std::string_view text;
};

// Fills the template in one pass, so that a placeholder inside a player's text is not expanded.
// Line breaks in the texts become blanks, because a line break ends the command.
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

// Slots and variable names go into a command unquoted, so they are validated.
std::string_view checked_slot(std::string_view cid) {
    if (!slot_number(cid)) throw Error("'{}' is not a player slot", one_line(cid));
    return cid;
}

std::string_view checked_variable(std::string_view name) {
    if (name.empty() || !std::ranges::all_of(name, is_cvar_name_character)) {
        throw Error("'{}' is not a server variable", one_line(name));
    }
    return name;
}

// Outside double quotes the server takes "//" and "/*" as the start of a comment.
std::string chat_argument(std::string_view text) {
    const bool has_comment = text.find("//") != text.npos || text.find("/*") != text.npos;
    return has_comment ? fmt::format("\"{}\"", without_quotes(text)) : std::string(text);
}

// Adds a completion handler before the caller's own.
void add_on_done(SendOptions& options, std::function<void(Delivery)> handler) {
    options.on_done = [handler = std::move(handler),
                       next = std::move(options.on_done)](Delivery delivery) {
        handler(delivery);
        if (next) next(delivery);
    };
}

void log_unanswered_kick(std::string_view cid, std::string_view reason) {
    log::warn("The game server did not answer a kick", {{"cid", cid}, {"reason", reason}});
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
    const std::string reply = rcon_.query("g_mapname").text;
    return read_cvar_value(reply).value_or(std::string(trim(reply)));
}

std::vector<std::string> UrbanTerrorParser::get_player_list() const {
    std::vector<std::string> slots;
    for (StatusPlayer& player : get_status_players()) slots.push_back(std::move(player.slot));
    return slots;
}

Presence UrbanTerrorParser::confirm_player(const Client& player, SendOptions options) const {
    const std::string reply = rcon_.send("status", std::move(options)).text;
    if (!has_status_header(reply)) return Presence::unknown;
    // The address counts wherever it stands, because a line break in a name can split the player's
    // row and forge others.
    const bool has_address = std::ranges::count(words(reply), player.address) > 0;
    const auto matches = [&](const StatusPlayer& row) {
        return row.slot == player.cid && is_same_player(row, player);
    };
    const bool is_present = has_address || std::ranges::any_of(read_status(reply), matches);
    return is_present ? Presence::present : Presence::left;
}

void UrbanTerrorParser::say(std::string_view message, SendOptions options) const {
    rcon_.execute(fill(commands_.say, {{"%(message)s", chat_argument(message)}}),
                  std::move(options));
}

void UrbanTerrorParser::message(std::string_view cid, std::string_view message,
                                SendOptions options) const {
    rcon_.execute(fill(commands_.message,
                       {{"%(cid)s", checked_slot(cid)}, {"%(message)s", chat_argument(message)}}),
                  std::move(options));
}

Delivery UrbanTerrorParser::kick(std::string_view cid, std::string_view reason,
                                 SendOptions options) const {
    add_on_done(options, [cid = std::string(cid), reason = std::string(reason)](Delivery delivery) {
        if (delivery == Delivery::unanswered) log_unanswered_kick(cid, reason);
        if (delivery != Delivery::answered) return;
        log::info("Player kicked", {{"cid", cid}, {"reason", reason}});
    });
    return rcon_.execute(fill(commands_.kick, {{"%(cid)s", checked_slot(cid)}}), std::move(options),
                         Retry::once);
}

void UrbanTerrorParser::ban(std::string_view cid, std::string_view reason,
                            SendOptions options) const {
    add_on_done(options, [cid = std::string(cid), reason = std::string(reason)](Delivery delivery) {
        if (delivery == Delivery::cancelled) return;
        log::info("Player banned", {{"cid", cid}, {"reason", reason}});
    });
    rcon_.execute(fill(commands_.ban, {{"%(cid)s", checked_slot(cid)}}), std::move(options));
}

Delivery UrbanTerrorParser::temp_ban(std::string_view cid, std::string_view reason,
                                     std::uint32_t minutes, SendOptions options) const {
    add_on_done(options, [cid = std::string(cid), reason = std::string(reason),
                          minutes](Delivery delivery) {
        if (delivery == Delivery::unanswered) log_unanswered_kick(cid, reason);
        if (delivery != Delivery::answered) return;
        log::info("Player temp-banned", {{"cid", cid}, {"reason", reason}, {"mins", minutes}});
    });
    return rcon_.execute(fill(commands_.temp_ban, {{"%(cid)s", checked_slot(cid)}}),
                         std::move(options), Retry::once);
}

void UrbanTerrorParser::unban(std::string_view name, SendOptions options) const {
    add_on_done(options, [name = std::string(name)](Delivery delivery) {
        if (delivery != Delivery::cancelled) log::info("Player unbanned", {{"name", name}});
    });
    rcon_.execute(fill(commands_.unban, {{"%(name)s", name}}), std::move(options));
}

std::string UrbanTerrorParser::get_cvar(std::string_view name, SendOptions options) const {
    if (is_console_command(name)) throw Error("'{}' is a command, not a server variable", name);
    return rcon_.query(checked_variable(name), std::move(options)).text;
}

void UrbanTerrorParser::set_cvar(std::string_view name, std::string_view value,
                                 SendOptions options) const {
    rcon_.execute(
        fill(commands_.set_cvar, {{"%(name)s", checked_variable(name)}, {"%(value)s", value}}),
        std::move(options), Retry::once);
}

std::vector<StatusPlayer> UrbanTerrorParser::get_status_players() const {
    return read_status(rcon_.send("status").text);
}

PlayerInfo UrbanTerrorParser::dumpuser(std::string_view cid) const {
    return read_player_info(cid, rcon_.send(fmt::format("dumpuser {}", checked_slot(cid))).text);
}

}  // namespace qv
