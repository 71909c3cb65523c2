#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string_view>

#include "base/queue.h"
#include "core/bot_context.h"
#include "core/event.h"
#include "core/log_tailer.h"

namespace qv {

// Reads the game log and turns its lines into events.
class GameLog {
public:
    // `started_message` is logged when follow() begins.
    GameLog(std::filesystem::path path, std::chrono::nanoseconds poll_interval,
            std::string_view started_message);

    // Opens the log at its current end, where follow() begins. False, after logging the error, when
    // it cannot be opened. Earlier lines identify the players who are connected already.
    bool open(const BotContext& bot);

    // Queues the events in log order, waiting while the queue is full, until a stop is requested.
    void follow(const BotContext& bot, Queue<Event>& events, const std::stop_token& stop);

private:
    void read_events(const BotContext& bot, Queue<Event>& events, const std::stop_token& stop);

    std::filesystem::path path_;
    std::chrono::nanoseconds poll_interval_;
    std::string_view started_message_;
    std::optional<LogTailer> tailer_;
};

// Reports an event that was just read to the slot tracker, and sets its log position.
void track_event(Event& event, const BotContext& bot);

}  // namespace qv
