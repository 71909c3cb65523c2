#include "bot/game_log.h"

#include <exception>
#include <ranges>
#include <string>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "parsers/urbanterror/replies.h"

namespace qv {
namespace {

// Parses a line. The slot tracker learns of its event.
std::optional<Event> read_event(const std::string& line, const BotContext& bot) {
    ParsedAction action = bot.parser.parse_line({line, std::nullopt, line});
    auto* event = std::get_if<Event>(&action);
    if (!event) return std::nullopt;
    track_event(*event, bot);
    return std::move(*event);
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
        // The text may begin inside a chat line, whose rest could pass for any event.
        for (const auto line : lines(tailer_->previous_text()) | std::views::drop(1)) {
            read_event(repair_utf8(line), bot);
        }
        return true;
    } catch (const std::exception& error) {
        tailer_.reset();
        log::error("Cannot open game log — staying alive, will retry in 60s",
                   {{"path", path_.string()}, {"error", error.what()}});
        return false;
    }
}

void GameLog::follow(const BotContext& bot, Queue<Event>& events, const std::stop_token& stop) {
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
        if (auto event = read_event(*line, bot)) events.push(*std::move(event));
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
        const PlayerInfo info = read_player_info(event);
        slots.userinfo_logged(slot, info.guid, ip_address(info.ip), info.is_invalid);
    }
}

}  // namespace qv
