#include "plugins/chatlogger/chat_writer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <exception>
#include <fstream>
#include <system_error>
#include <utility>
#include <vector>

#include "base/critical_section.h"
#include "base/error.h"
#include "base/log.h"
#include "base/thread.h"
#include "base/time.h"
#include "model/pushed.h"

namespace qv {
namespace {

void append_to_file(const std::filesystem::path& directory, std::int64_t slot,
                    const ChatMessage& message) {
    std::error_code error;
    std::filesystem::create_directories(directory, error);
    if (error) {
        log::error("Failed to create chat log directory", {{"error", error.message()}});
        return;
    }
    const std::string time = sql_time(message.time_add);  // "2025-01-31 18:04:05"
    std::ofstream file(directory / fmt::format("chat_{}.log", time.substr(0, 10)), std::ios::app);
    if (!file) {
        log::error("Failed to open chat log file", {{"error", system_error_text(errno)}});
        return;
    }
    file << fmt::format("[{}] [{}] client#{}: {}\n", time.substr(11), message.channel, slot,
                        message.message);
    file.close();
    if (!file) log::error("Failed to write chat log", {{"error", system_error_text(errno)}});
}

// Stores the lines and removes them. After an error, the latest of the others stay.
void store_chat(Storage& storage, std::vector<PushedChatLine>& lines) {
    constexpr std::ptrdiff_t max_batch = 50;  // a transaction locks its players until it ends
    constexpr std::ptrdiff_t max_kept = 1'000;
    const auto report = [](std::string_view error) {
        log::warn("Failed to persist chat message to DB", {{"error", error}});
    };
    try {
        while (!lines.empty()) {
            const auto end = lines.begin() + std::min(std::ssize(lines), max_batch);
            for (const PushFailure& failure : storage.save_pushed_chat({lines.begin(), end})) {
                report(failure.error);
            }
            lines.erase(lines.begin(), end);
        }
    } catch (const std::exception& error) {
        report(error.what());
        if (std::ssize(lines) > max_kept) lines.erase(lines.begin(), lines.end() - max_kept);
    }
}

}  // namespace

ChatWriter::ChatWriter(Storage& storage)
    : storage_(storage), thread_(start_thread("chatlogger", [this](const auto&) { run(); })) {}

ChatWriter::~ChatWriter() {
    lines_.close();
    thread_.join();
}

void ChatWriter::write(Line line) {
    lines_.push(std::move(line));
}

void ChatWriter::run() {
    std::vector<PushedChatLine> unsaved;
    while (std::optional<Line> first = lines_.pop()) {
        const CriticalSection critical(CriticalSection::Priority::BelowExit);
        const auto add = [&](Line line) {
            append_to_file(line.directory, line.slot, line.message);
            if (line.message.client_id > 0 || line.guid) {
                unsaved.push_back({std::move(line.message), std::move(line.guid)});
            }
        };
        add(*std::move(first));
        // This is the only consumer, so the counted lines are still there.
        for (std::size_t queued = lines_.size(); queued > 0; --queued) add(lines_.pop().value());
        store_chat(storage_, unsaved);
    }
}

}  // namespace qv
