#include "bot/game_log.h"

#include <exception>
#include <string>
#include <utility>

#include "base/log.h"
#include "base/thread.h"

namespace qv {

GameLog::GameLog(std::filesystem::path path, std::chrono::nanoseconds poll_interval,
                 std::string_view following)
    : path_(std::move(path)), poll_interval_(poll_interval), following_(following) {}

bool GameLog::open() {
    log::info("Starting log tailer", {{"path", path_.string()}});
    try {
        tailer_.emplace(path_, poll_interval_);
        tailer_->start();
        return true;
    } catch (const std::exception& error) {
        tailer_.reset();
        log::error("Cannot open game log — staying alive, will retry in 60s",
                   {{"path", path_.string()}, {"error", error.what()}});
        return false;
    }
}

void GameLog::follow(const GameParser& parser, Queue<Event>& events, const std::stop_token& stop) {
    log::info(following_, {{"path", path_.string()}});
    while (!stop.stop_requested()) {
        try {
            follow_opened(parser, events, stop);
        } catch (const std::exception& error) {
            // The tailer keeps its place in the log, so nothing is missed meanwhile.
            log::warn("Log tailer stopped, retrying in 30s",
                      {{"path", path_.string()}, {"error", error.what()}});
            sleep_for(std::chrono::seconds(30), stop);
        }
    }
}

void GameLog::follow_opened(const GameParser& parser, Queue<Event>& events,
                            const std::stop_token& stop) {
    while (auto line = tailer_->next_line(stop)) {
        LogLine read{*line, std::nullopt, *std::move(line)};
        ParsedAction action = parser.parse_line(read);
        if (auto* event = std::get_if<Event>(&action)) events.push(std::move(*event));
    }
}

}  // namespace qv
