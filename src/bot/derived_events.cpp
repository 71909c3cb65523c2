#include "bot/derived_events.h"

#include <algorithm>
#include <array>
#include <string>
#include <string_view>

namespace qv {
namespace {

struct TeamEvent {
    std::string_view key;
    std::string_view team_key;
};
constexpr std::array<TeamEvent, 2> team_events{{
    {"EVT_CLIENT_KILL", "EVT_CLIENT_KILL_TEAM"},
    {"EVT_CLIENT_DAMAGE", "EVT_CLIENT_DAMAGE_TEAM"},
}};

// Entity numbers from here on are not players; the world is 1022.
constexpr std::int64_t first_non_player_entity = 64;

struct FlagEvent {
    std::string_view key;
    std::string_view text;
    std::string_view derived_key;
};
constexpr std::array<FlagEvent, 5> flag_events{{
    {"EVT_CLIENT_ACTION", "flag:0", "EVT_CLIENT_FLAG_DROPPED"},
    {"EVT_CLIENT_ACTION", "flag:1", "EVT_CLIENT_FLAG_RETURNED"},
    {"EVT_CLIENT_ACTION", "flag:2", "EVT_CLIENT_FLAG_CAPTURED"},
    {"EVT_CLIENT_ITEM_PICKUP", "team_CTF_redflag", "EVT_CLIENT_FLAG_PICKUP"},
    {"EVT_CLIENT_ITEM_PICKUP", "team_CTF_blueflag", "EVT_CLIENT_FLAG_PICKUP"},
}};

Team team_of(const Clients& clients, std::int64_t slot) {
    const auto player = clients.get_by_cid(std::to_string(slot));
    return player ? player->team : Team::Unknown;
}

bool are_team_mates(const Event& event, const Clients& clients) {
    if (!event.client_id || !event.target_id || event.client_id == event.target_id) return false;
    const Team team = team_of(clients, *event.client_id);
    return (team == Team::Red || team == Team::Blue) && team == team_of(clients, *event.target_id);
}

}  // namespace

Event classify_team_event(Event event, const EventRegistry& events, const Clients& clients) {
    const auto row =
        std::ranges::find(team_events, events.get_key(event.event_type), &TeamEvent::key);
    if (row == team_events.end()) return event;
    if (event.client_id >= first_non_player_entity) event.client_id.reset();
    if (!are_team_mates(event, clients)) return event;
    if (const auto type = events.get_id(row->team_key)) event.event_type = *type;
    return event;
}

std::vector<Event> derive_flag_events(const Event& event, const EventRegistry& events) {
    std::vector<Event> derived;
    const std::string* text = event.text();
    if (!text) return derived;
    const std::string_view key = events.get_key(event.event_type);
    for (const FlagEvent& row : flag_events) {
        if (row.key == key && row.text == *text) {
            derived.push_back(events.make(row.derived_key, event.data, event.client_id));
        }
    }
    return derived;
}

}  // namespace qv
