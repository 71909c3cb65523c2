#pragma once

#include <cstdint>
#include <filesystem>
#include <thread>

#include "base/queue.h"
#include "model/chat.h"
#include "storage/storage.h"

namespace qv {

// Writes chat lines to the daily files and to the store, in order, on its own thread. While the
// store fails, which is logged, the latest lines are kept and stored with a later one.
// exit_process() and restart_process() wait for the current write, not for what is queued behind
// it.
class ChatWriter {
public:
    struct Line {
        ChatMessage message;  // without a client_id or guid it only goes to the file
        std::int64_t slot = 0;
        std::filesystem::path directory;
        std::optional<std::string> guid = {};  // of a player without a client_id
    };

    // The store must outlive the writer.
    explicit ChatWriter(Storage& storage);
    // Writes the queued lines first.
    ~ChatWriter();

    // Blocks while the queue is full.
    void write(Line line);

private:
    void run();

    Storage& storage_;
    Queue<Line> lines_{1024};
    std::jthread thread_;
};

}  // namespace qv
