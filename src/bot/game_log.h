#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string_view>

#include "base/queue.h"
#include "core/event.h"
#include "core/game_parser.h"
#include "core/log_follower.h"

namespace qv {

// Turns what the game server writes into its log into events.
class GameLog {
public:
    // `following` is the log message for when the reading begins.
    GameLog(std::filesystem::path path, std::chrono::nanoseconds poll_interval,
            std::string_view following);

    // Marks the log's present end; follow() begins there. Returns whether the log could be opened;
    // the caller tries again after a minute when not.
    bool open();

    // Puts the events on the queue in the log's order, waiting while it is full, until the stop.
    void follow(const GameParser& parser, Queue<Event>& events, const std::stop_token& stop);

private:
    void follow_opened(const GameParser& parser, Queue<Event>& events, const std::stop_token& stop);

    std::filesystem::path path_;
    std::chrono::nanoseconds poll_interval_;
    std::string_view following_;
    std::optional<LogTailer> tailer_;
};

}  // namespace qv
