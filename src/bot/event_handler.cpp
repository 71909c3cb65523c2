#include "bot/event_handler.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <thread>
#include <utility>

#include "base/log.h"
#include "bot/derived_events.h"
#include "bot/identify.h"
#include "core/typed_passwords.h"

namespace qv {
namespace {

constexpr IdentifyOptions on_connect_options{
    "CONNECT: get_client_by_guid failed — skipping DB insert to avoid duplicate row",
    "Failed to save new client", "Failed to save client on connect"};

// Time for the log reader to queue the line that follows a ClientConnect.
constexpr std::chrono::milliseconds next_line_wait{20};

// The parser splits a chat line at its first colon, which is wrong for a name that contains one.
void split_chat_after_name(Event& event, const Clients& clients) {
    const std::string line = std::exchange(event.origin.chat_line, {});
    if (line.empty()) return;
    if (const auto speaker = clients.get_by_cid(std::to_string(*event.client_id))) {
        for (const std::string& name : {speaker->name, speaker->display_name()}) {
            if (!line.starts_with(name + ':')) continue;
            const std::size_t start = line.find_first_not_of(" \t", name.size() + 1);
            if (start != line.npos) event.data = Text{line.substr(start)};
            return;
        }
    }
    // The name is unknown, so a password command may still follow a rest of it.
    if (!with_masked_password(*event.text())) {
        event.data = Text{log_line_without_password(*event.text())};
    }
}

// Whether the userinfo logged at a connect replaces what "dumpuser" reported. That reply is newer:
// the player may have changed their GUID since, or left the slot to someone else. Without a GUID,
// only the port tells players of the same network apart.
bool overrules(const PlayerInfo& logged, const Client& reported) {
    if (logged.guid.empty() && logged.address != reported.address) return true;
    return is_other_player(reported, logged) || (reported.guid.empty() && !logged.guid.empty());
}

}  // namespace

EventHandler::EventHandler(const BotContext& bot, PluginRegistry& plugins, Forward forward,
                           Peek peek)
    : bot_(bot), plugins_(plugins), forward_(std::move(forward)), peek_(std::move(peek)) {}

void EventHandler::handle(Event event) {
    log_position_ = std::max(log_position_, event.origin.position);
    event_time_ = event.time;
    std::vector<Event> derived;
    try {
        split_chat_after_name(event, bot_.clients);
        event = classify_team_event(std::move(event), bot_.event_registry, bot_.clients);
        // The log names only the new map.
        if (auto* change = std::get_if<MapChange>(&event.data); change && !change->old_map) {
            change->old_map = bot_.game.get().map_name;
        }
        derived = update_state(event);
    } catch (const std::exception& error) {
        log::error(
            "Failed to update the state for an event",
            {{"event", bot_.event_registry.get_key(event.event_type)}, {"error", error.what()}});
    }

    plugins_.dispatch(event, bot_);
    for (Event& derived_event : derived) {
        derived_event.time = event.time;
        plugins_.dispatch(derived_event, bot_);
        forward_(derived_event);
    }
    forward_(with_masked_password(event).value_or(event));
}

std::vector<Event> EventHandler::update_state(const Event& event) {
    const auto is = [&](EventKey key) { return bot_.event_registry.is(event, key); };
    const auto* change = std::get_if<MapChange>(&event.data);
    if (change && is("EVT_GAME_MAP_CHANGE")) on_map_change(*change);
    if (event.client_id) {
        const std::string cid = std::to_string(*event.client_id);
        const std::string* text = event.text();
        if (is("EVT_CLIENT_CONNECT")) on_connect(cid);
        if (is("EVT_CLIENT_DISCONNECT")) {
            awaiting_userinfo_.erase(cid);
            remove_player(bot_, bot_.player_in_slot(cid));
        }
        if (is("EVT_CLIENT_AUTH") && text) on_account(cid, *text);
        if (is("EVT_CLIENT_JOIN")) {
            bot_.clients.update(cid, [](Client& player) { player.is_loading = false; });
        }
        if (is("EVT_CLIENT_INFO_CHANGE")) {
            if (!event.origin.is_client_userinfo) {
                return on_userinfo_changed(cid, read_userinfo(event));
            }
            on_client_userinfo(read_player_info(event));
        }
    }
    return derive_flag_events(event, bot_.event_registry);
}

void EventHandler::on_map_change(const MapChange& change) {
    bot_.game.change([&](Game& game) { game.start_map(change.new_map); });
    for (const Client& player : bot_.clients.get_all()) {
        bot_.clients.update(*player.cid, [](Client& live) { live.awaits_reconnect = true; });
    }
    log::info("Game state updated: map change", {{"map", change.new_map}});
}

void EventHandler::on_connect(const std::string& cid) {
    awaiting_userinfo_.insert(cid);
    if (!peek_()) std::this_thread::sleep_for(next_line_wait);
    const auto logged = peek_userinfo(cid);
    if (logged && !logged->guid.empty()) return admit(*logged, /*is_loading=*/true);
    // Otherwise on_client_userinfo() admits the player.
    if (!bot_.clients.slots()->allows_dumpuser(bot_.player_in_slot(cid))) return;
    PlayerInfo info{.cid = cid};
    try {
        info = query_player_info(bot_, cid);
    } catch (const std::exception& error) {
        log::error("Failed to dumpuser on connect", {{"cid", cid}, {"error", error.what()}});
    }
    admit(info, /*is_loading=*/true);
}

// The slot's ClientUserinfo line, if it is the next event.
std::optional<PlayerInfo> EventHandler::peek_userinfo(const std::string& cid) const {
    const std::optional<Event> next = peek_();
    if (!next || !next->origin.is_client_userinfo || next->client_id != slot_number(cid)) {
        return std::nullopt;
    }
    return read_player_info(*next);
}

void EventHandler::admit(const PlayerInfo& info, bool is_loading) {
    // Two store writes for each player of a full server would delay commands at every map change.
    const auto known = bot_.clients.get_by_cid(info.cid);
    IdentifyOptions options = on_connect_options;
    options.saves_sighting = !known || !known->awaits_reconnect || !is_already_stored(*known, info);
    Client player = identify(bot_.storage, with_validated_account(info, known), options);
    player.log_position = log_position_;
    player.is_loading = is_loading;
    // Plugins cannot judge a player of whom nothing is known. The poller asks again.
    const bool is_known = !player.guid.empty() || !player.name.empty();
    add_player(bot_, info.cid, std::move(player));
    if (!is_known) return;
    Event identified = bot_.event_registry.make("EVT_CLIENT_AUTH", Empty{}, slot_number(info.cid));
    identified.time = event_time_;
    plugins_.dispatch(identified, bot_);
}

void EventHandler::on_account(const std::string& cid, const std::string& account) {
    Client sighting;
    bot_.clients.update(cid, [&](Client& player) {
        player.auth = account;
        player.authl = account;
        player.is_account_validated = true;
        sighting.id = player.id;
    });
    if (sighting.id <= 0) return;
    sighting.auth = account;
    try {
        bot_.storage.save_client_sighting(sighting);
    } catch (const std::exception& error) {
        log::error("Failed to save client auth", {{"error", error.what()}});
    }
}

// A player can put anything into their userinfo at any time. Only the first line of a connection
// that shows a GUID counts for their identity.
void EventHandler::on_client_userinfo(const PlayerInfo& logged) {
    const std::string& cid = logged.cid;
    const bool is_first = awaiting_userinfo_.erase(cid) > 0;
    // Missing after too long a userinfo, logged as a disconnect, which the player has shortened.
    const auto player = bot_.clients.get_by_cid(cid);
    const bool has_guid = player && !player->guid.empty();
    if (!player || (overrules(logged, *player) && (is_first || !has_guid))) {
        admit(logged, is_first);
    } else {
        bot_.clients.update(cid, [&](Client& live) {
            merge_changes(live, logged);
            live.awaits_reconnect = false;
            // After a client crash, the player connects again without a disconnect.
            live.log_position = std::max(live.log_position, log_position_);
            // A later "dumpuser" reply must match this address.
            if (!live.ip) live.ip = ip_address(logged.ip);
        });
    }
    if (logged.is_invalid) bot_.queued(Priority::penalty).kick(cid, "Invalid userinfo");
}

std::vector<Event> EventHandler::on_userinfo_changed(const std::string& cid,
                                                     const UserInfo& pairs) {
    std::optional<Event> new_team;
    std::optional<Event> new_name;
    for (const auto& [key, value] : pairs) {
        if (key == "t") {
            if (auto change = update_team(cid, value)) new_team = std::move(change);
        } else if (key == "n" && !value.empty()) {
            if (auto change = update_name(cid, value)) new_name = std::move(change);
        }
    }
    std::vector<Event> changes;
    if (new_team) changes.push_back(*std::move(new_team));
    if (new_name) changes.push_back(*std::move(new_name));
    return changes;
}

std::optional<Event> EventHandler::update_team(const std::string& cid, std::string_view value) {
    const Team team = team_from_game(value);
    bool has_changed = false;
    bot_.clients.update(cid, [&](Client& player) {
        has_changed = player.team != team;
        player.team = team;
    });
    if (!has_changed) return std::nullopt;
    return bot_.event_registry.make("EVT_CLIENT_TEAM_CHANGE", Text{std::string(record::word(team))},
                                    slot_number(cid));
}

std::optional<Event> EventHandler::update_name(const std::string& cid, const std::string& name) {
    bool has_changed = true;
    Client renamed;
    bot_.clients.update(cid, [&](Client& player) {
        has_changed = player.name != name;
        player.current_name = name;
        player.name = name;
        renamed = player;
    });
    if (!has_changed) return std::nullopt;
    if (renamed.id > 0) save_sighting(bot_.storage, renamed, "Failed to save client name");
    return bot_.event_registry.make("EVT_CLIENT_NAME_CHANGE", Text{name}, slot_number(cid));
}

}  // namespace qv
