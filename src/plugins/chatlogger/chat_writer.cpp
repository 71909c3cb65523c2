#include "plugins/chatlogger/chat_writer.h"

#include <fmt/format.h>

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

void store_chat(Storage& storage, const std::vector<PushedChatLine>& batch) {
    const auto report = [](std::string_view error) {
        log::warn("Failed to persist chat message to DB", {{"error", error}});
    };
    try {
        for (const PushFailure& failure : storage.save_pushed_chat(batch)) report(failure.error);
    } catch (const std::exception& error) {
        report(error.what());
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
    while (std::optional<Line> first = lines_.pop()) {
        const CriticalSection critical(CriticalSection::Priority::BelowExit);
        std::vector<PushedChatLine> batch;
        const auto add = [&](Line line) {
            append_to_file(line.directory, line.slot, line.message);
            if (line.message.client_id > 0) batch.push_back({std::move(line.message)});
        };
        add(*std::move(first));
        // This is the only consumer, so the counted lines are still there.
        for (std::size_t queued = lines_.size(); queued > 0; --queued) add(lines_.pop().value());
        if (!batch.empty()) store_chat(storage_, batch);
    }
}

}  // namespace qv
