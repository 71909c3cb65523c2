#include "model/chat.h"
#include "storage/queries.h"

namespace qv {

using sql::columns_of;
using sql::select;

Storage::Id Storage::save_chat_message(const ChatMessage& message) {
    return database_.insert("chat_messages", chat_columns(message));
}

std::vector<ChatMessage> Storage::search_chat_messages(std::optional<std::string_view> query,
                                                       std::optional<Id> client_id,
                                                       std::uint32_t limit,
                                                       std::optional<Id> before_id) {
    std::string condition = "WHERE 1 = 1";
    std::vector<sql::Value> values;
    if (before_id) {
        condition += " AND id < ?";
        values.emplace_back(*before_id);
    }
    if (client_id) {
        condition += " AND client_id = ?";
        values.emplace_back(*client_id);
    }
    if (query) {
        condition += " AND LOWER(message) LIKE LOWER(?)";
        values.emplace_back(like_pattern(*query));
    }
    values.emplace_back(limit);
    return database_.read([&](sql::Connection& db) {
        return db.rows<ChatMessage>(select<ChatMessage>(condition + " ORDER BY id DESC LIMIT ?"),
                                    values);
    });
}

std::vector<ChatMessage> Storage::get_chat_messages_by_server(Id server_id, std::uint32_t limit,
                                                              std::optional<Id> before_id) {
    return database_.all<ChatMessage>(
        select<ChatMessage>("WHERE server_id = ? AND id < ? ORDER BY id DESC LIMIT ?"), server_id,
        before_id.value_or(std::numeric_limits<Id>::max()), limit);
}

Storage::Id Storage::save_vote(const VoteRecord& vote) {
    return database_.insert("vote_history", columns_of(vote, {"id"}));
}

std::vector<VoteRecord> Storage::get_recent_votes(std::uint32_t limit) {
    return database_.all<VoteRecord>(select<VoteRecord>("ORDER BY id DESC LIMIT ?"), limit);
}

}  // namespace qv
