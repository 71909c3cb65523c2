#include "bot/event_handler.h"

#include <exception>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "bot/derived_events.h"
#include "bot/identify.h"
#include "core/typed_passwords.h"

namespace qv {
namespace {

constexpr IdentifyWords connect_words{
    "CONNECT: get_client_by_guid failed — skipping DB insert to avoid duplicate row",
    "Failed to save new client", "Failed to save client on connect"};

// The pairs of a user-info event; none when the text is something else.
UserInfo read_pairs(const std::string& text) {
    const Json pairs = Json::parse(text, nullptr, false);
    try {
        return pairs.get<UserInfo>();
    } catch (const Json::exception&) {
        return {};
    }
}

std::optional<std::int64_t> slot_of(std::string_view cid) {
    return parse_number<std::int64_t>(cid);
}

}  // namespace

EventHandler::EventHandler(const BotContext& bot, PluginRegistry& plugins, Forward forward,
                           Upcoming upcoming)
    : bot_(bot), plugins_(plugins), forward_(std::move(forward)), upcoming_(std::move(upcoming)) {}

void EventHandler::handle(Event event) {
    std::vector<Event> derived;
    try {
        event = classify_team_event(std::move(event), bot_.event_registry, bot_.clients);
        // The log names only the new map.
        if (auto* change = std::get_if<MapChange>(&event.data); change && !change->old_map) {
            change->old_map = bot_.game.get().map_name;
        }
        derived = take_note(event);
    } catch (const std::exception& error) {
        log::error(
            "Event handled only in part",
            {{"event", bot_.event_registry.get_key(event.event_type)}, {"error", error.what()}});
    }

    plugins_.dispatch(event, bot_);
    for (Event& consequence : derived) {
        consequence.time = event.time;
        plugins_.dispatch(consequence, bot_);
        forward_(consequence);
    }
    forward_(with_masked_password(event).value_or(event));
}

std::vector<Event> EventHandler::take_note(const Event& event) {
    const std::string_view key = bot_.event_registry.get_key(event.event_type);
    if (const auto* change = std::get_if<MapChange>(&event.data);
        change && key == "EVT_GAME_MAP_CHANGE") {
        map_changed(*change);
    }
    if (event.client_id) {
        const std::string cid = std::to_string(*event.client_id);
        const std::string* text = event.text();
        if (key == "EVT_CLIENT_CONNECT") player_connected(cid);
        if (key == "EVT_CLIENT_DISCONNECT") player_left(bot_, cid);
        if (key == "EVT_CLIENT_AUTH" && text) account_known(cid, *text);
        if (key == "EVT_CLIENT_INFO_CHANGE" && text) return user_info_changed(cid, *text);
    }
    return implied_by(event, bot_.event_registry);
}

void EventHandler::player_connected(const std::string& cid) {
    if (const auto logged = logged_return(cid)) return player_known(cid, *logged);
    PlayerInfo answer;
    try {
        answer = read_player_info(cid, bot_.rcon.send("dumpuser " + cid).text);
    } catch (const std::exception& error) {
        log::error("Failed to dumpuser on connect", {{"cid", cid}, {"error", error.what()}});
        return;
    }
    player_known(cid, answer);
}

// With a new map everyone connects anew, and the log's next line says who he is. To ask the server
// about each player who is still in his slot would keep an administrator's commands waiting.
std::optional<PlayerInfo> EventHandler::logged_return(const std::string& cid) const {
    const auto player = bot_.clients.get_by_cid(cid);
    if (!player || player->guid.empty() || !player->ip) return std::nullopt;
    const auto next = upcoming_();
    if (!next || next->client_id != slot_of(cid) || !next->text() ||
        bot_.event_registry.get_key(next->event_type) != "EVT_CLIENT_INFO_CHANGE") {
        return std::nullopt;
    }
    PlayerInfo logged = read_player_info(cid, read_pairs(*next->text()));
    if (logged.guid != player->guid || ip_address(logged.ip) != player->ip) return std::nullopt;
    return logged;
}

void EventHandler::player_known(const std::string& cid, const PlayerInfo& answer) {
    Client player = identify(bot_.storage, answer, connect_words);
    const bool is_known = !player.name.empty();
    player_entered(bot_, cid, std::move(player));

    // While the server is silent nobody can say who he is. The poller asks again, and plugins that
    // judge players by name or rights get to see him then.
    if (is_known) {
        plugins_.dispatch(bot_.event_registry.make("EVT_CLIENT_AUTH", Empty{}, slot_of(cid)), bot_);
    }
}

void EventHandler::account_known(const std::string& cid, const std::string& account) {
    Client seen;
    bot_.clients.update(cid, [&](Client& player) {
        player.auth = account;
        player.authl = account;
        seen.id = player.id;
    });
    if (seen.id <= 0) return;
    seen.auth = account;
    try {
        bot_.storage.save_client_sighting(seen);
    } catch (const std::exception& error) {
        log::error("Failed to save client auth", {{"error", error.what()}});
    }
}

// The server says who is in a slot now, the log who it was then. Who has left must not have typed
// with the rights of his successor.
void EventHandler::compare_with_log(const std::string& cid, const PlayerInfo& logged) {
    const auto player = bot_.clients.get_by_cid(cid);
    if (!player) return;
    if (is_someone_else(*player, logged)) return player_known(cid, logged);
    if (player->ip) return;
    // Nobody has said yet who he is; whoever does later must speak of the same address.
    bot_.clients.update(cid, [&](Client& live) { live.ip = ip_address(logged.ip); });
}

std::vector<Event> EventHandler::user_info_changed(const std::string& cid,
                                                   const std::string& text) {
    const UserInfo pairs = read_pairs(text);
    compare_with_log(cid, read_player_info(cid, pairs));

    std::optional<Event> new_team;
    std::optional<Event> new_name;
    for (const auto& [key, value] : pairs) {
        if (key == "t") {
            if (auto change = team_reported(cid, value)) new_team = std::move(change);
        } else if (key == "n" && !value.empty()) {
            if (auto change = name_reported(cid, value)) new_name = std::move(change);
        }
    }
    std::vector<Event> changes;
    if (new_team) changes.push_back(*std::move(new_team));
    if (new_name) changes.push_back(*std::move(new_name));
    return changes;
}

std::optional<Event> EventHandler::team_reported(const std::string& cid, std::string_view value) {
    const Team team = team_from_game(value);
    bool has_changed = false;
    bot_.clients.update(cid, [&](Client& player) {
        has_changed = player.team != team;
        player.team = team;
    });
    if (!has_changed) return std::nullopt;
    return bot_.event_registry.make("EVT_CLIENT_TEAM_CHANGE", Text{std::string(record::word(team))},
                                    slot_of(cid));
}

std::optional<Event> EventHandler::name_reported(const std::string& cid, const std::string& name) {
    bool has_changed = true;
    bot_.clients.update(cid, [&](Client& player) {
        has_changed = player.name != name;
        player.current_name = name;
        player.name = name;
    });
    if (!has_changed) return std::nullopt;
    return bot_.event_registry.make("EVT_CLIENT_NAME_CHANGE", Text{name}, slot_of(cid));
}

void EventHandler::map_changed(const MapChange& change) {
    bot_.game.change([&](Game& game) { game.start_map(change.new_map); });
    log::info("Game state updated: map change", {{"map", change.new_map}});
}

}  // namespace qv
