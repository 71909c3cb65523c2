#include "storage/storage.h"

#include <fmt/format.h>

#include <algorithm>

#include "model/chat.h"
#include "storage/sql/database.h"

namespace qv {

namespace {

std::string message(StorageError::Kind kind, std::string_view detail) {
    switch (kind) {
        case StorageError::Kind::ConnectionFailed:
            return fmt::format("Database connection failed: {}", detail);
        case StorageError::Kind::QueryFailed:
            return fmt::format("Query failed: {}", detail);
        case StorageError::Kind::NotFound:
            return "Record not found";
        case StorageError::Kind::Other:
            break;
    }
    return fmt::format("Storage error: {}", detail);
}

}  // namespace

StorageError::StorageError(Kind what, std::string_view text)
    : Error(message(what, text)), kind(what), detail(text) {}

void Storage::shutdown() {
    database_.close();
}

bool Storage::is_banned(Id client_id) {
    const auto is_active = [](const Penalty& penalty) { return !penalty.inactive; };
    if (std::ranges::any_of(get_penalties(client_id, PenaltyType::Ban), is_active)) return true;

    const Time current = now();
    return std::ranges::any_of(
        get_penalties(client_id, PenaltyType::TempBan),
        [&](const Penalty& ban) { return is_active(ban) && ban.time_expire > current; });
}

std::vector<ChatMessage> Storage::get_chat_messages(std::uint32_t limit,
                                                    std::optional<Id> before_id) {
    return search_chat_messages(std::nullopt, std::nullopt, limit, before_id);
}

}  // namespace qv
