#include "bot/game_log.h"

#include <exception>
#include <set>
#include <string>
#include <utility>

#include "base/log.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/thread.h"
#include "parsers/urbanterror/replies.h"

namespace qv {
namespace {

bool shows_guid(std::string_view text) {
    static const Pattern userinfo(R"((?m)^ *\d+:\d+ *ClientUserinfo: .*\\cl_guid\\[^\\])");
    return userinfo.found_in(repair_utf8(text));
}

// A line feed in a userinfo ends its line, and can hide an oversized value. So after a line without
// a GUID, "dumpuser" is not safe.
void mark_unsafe_slots(std::string_view text, const BotContext& bot) {
    std::set<std::int64_t> unsafe;
    for (const std::string_view line : lines(text)) {
        if (line.find("ClientUserinfo: ") == line.npos) continue;
        const std::string content = repair_utf8(line);
        const ParsedAction action = bot.parser.parse_line({content, std::nullopt, content});
        const auto* event = std::get_if<Event>(&action);
        if (!event || !event->origin.is_client_userinfo) continue;
        const UserInfo pairs = read_userinfo(*event);
        const bool lacks_guid = read_player_info("", pairs).guid.empty() && !is_truncated(pairs);
        if (lacks_guid || is_oversized(pairs)) {
            unsafe.insert(*event->client_id);
        } else {
            unsafe.erase(*event->client_id);
        }
    }
    for (const std::int64_t slot : unsafe) bot.clients.slots()->userinfo_logged(slot, "", {}, true);
}

}  // namespace

GameLog::GameLog(std::filesystem::path path, std::chrono::nanoseconds poll_interval,
                 std::string_view started_message)
    : path_(std::move(path)), poll_interval_(poll_interval), started_message_(started_message) {}

bool GameLog::open(const BotContext& bot) {
    log::info("Starting log tailer", {{"path", path_.string()}});
    try {
        tailer_.emplace(path_, poll_interval_);
        tailer_->start();
        mark_unsafe_slots(tailer_->previous_text(), bot);
        return true;
    } catch (const std::exception& error) {
        tailer_.reset();
        log::error("Cannot open game log — staying alive, will retry in 60s",
                   {{"path", path_.string()}, {"error", error.what()}});
        return false;
    }
}

void GameLog::follow(const BotContext& bot, Queue<Event>& events, const std::stop_token& stop) {
    // Otherwise the first player to join could hide their GUID and be asked for it.
    if (shows_guid(tailer_->previous_text())) bot.clients.slots()->expect_guids();
    log::info(started_message_, {{"path", path_.string()}});
    while (!stop.stop_requested()) {
        try {
            read_events(bot, events, stop);
        } catch (const std::exception& error) {
            // The tailer keeps its position, so no line is missed.
            log::warn("Log tailer stopped, retrying in 30s",
                      {{"path", path_.string()}, {"error", error.what()}});
            sleep_for(std::chrono::seconds(30), stop);
        }
    }
}

void GameLog::read_events(const BotContext& bot, Queue<Event>& events,
                          const std::stop_token& stop) {
    while (auto line = tailer_->next_line(stop)) {
        LogLine read{*line, std::nullopt, *std::move(line)};
        ParsedAction action = bot.parser.parse_line(read);
        if (auto* event = std::get_if<Event>(&action)) {
            track_event(*event, bot);
            events.push(std::move(*event));
        }
    }
}

void track_event(Event& event, const BotContext& bot) {
    const EventRegistry& events = bot.event_registry;
    SlotTracker& slots = *bot.clients.slots();
    event.origin.position = slots.advance();
    if (events.is(event, "EVT_GAME_MAP_CHANGE")) slots.map_started();
    if (!event.client_id) return;
    const std::int64_t slot = *event.client_id;
    if (events.is(event, "EVT_CLIENT_CONNECT")) slots.connected(slot);
    if (events.is(event, "EVT_CLIENT_DISCONNECT")) slots.disconnected(slot);
    if (event.origin.is_client_userinfo) {
        const UserInfo pairs = read_userinfo(event);
        const PlayerInfo info = read_player_info(std::to_string(slot), pairs);
        slots.userinfo_logged(slot, info.guid, ip_address(info.ip), is_oversized(pairs));
    }
}

}  // namespace qv
